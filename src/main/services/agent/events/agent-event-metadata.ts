import type { AgentEventType } from "../../../../../shared/agent/agent-event-type.ts";
import { AGENT_RENDERER_EVENT_CHANNELS } from "../../../../../shared/channels/agent.ts";

/** Has an event reach the window where that follows it. Streams reach it by themselves. */
export function agentEventMetadata(type: AgentEventType) {
  const rendererChannel = AGENT_RENDERER_EVENT_CHANNELS[type];
  return { source: "agent", ...(rendererChannel && { rendererChannel, requiresRouting: true }) };
}
