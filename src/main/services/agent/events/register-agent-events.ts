import { AgentRunEventType } from "../../../../../shared/agent/agent-run-event-type.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";

/** What is stored of agent runs and of the servers of their models, under the names by which it is published. */
export const AGENT_PERSISTABLE_EVENTS = [
  ...Object.values(AgentRunEventType),
  "agent.runtime.lifecycle",
  "agent.runtime.sidecar.exit",
].map((type) => ({ channel: type, domainType: type }));

/** To be called before the first run: what is published earlier is lost. Agents that start anew find them registered. */
export function registerAgentEvents(logger: NamedLogger): void {
  try {
    const registry = findService(ServiceTokens.PersistableEventRegistry);
    const isKnown = AGENT_PERSISTABLE_EVENTS.some(({ channel }) => registry?.isRegistered(channel));
    if (!isKnown) registry?.register(AGENT_PERSISTABLE_EVENTS, "agent-subsystem");
  } catch (error) {
    logger.warn("[AgentSubSystem] Failed to register persistable events", { error: messageOf(error) });
  }
}
