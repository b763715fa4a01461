import type { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import type { AgentVersionInfo } from "../events/agent-version-info.ts";

/** Tells the window and other listeners what happens in conversations. */
export interface EnginePublisher {
  /** The agent only says which versions are named beside the data. */
  publish(type: AgentEventType, data: unknown, agentId?: string): void;
  resolveVersionInfo(agentId?: string): AgentVersionInfo;
}
