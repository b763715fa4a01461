import { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import type { PersistableEventMapping } from "../../event-store/persistable-event-registry.ts";

/** All but the pieces of an answer, which its conversation keeps as a whole. */
export const EXTERNAL_AGENT_PERSISTABLE_EVENTS: readonly PersistableEventMapping[] = Object.values(
  ExternalAgentEventType,
)
  .filter((type) => type !== ExternalAgentEventType.CONTENT_DELTA)
  .map((type) => ({ channel: type, domainType: type }));
