/** What the runs of external agent programs report. */
export const ExternalAgentEventType = {
  CONTENT_DELTA: "agent.external.content.delta",
  TOOL_REQUESTED: "agent.external.tool.requested",
  TOOL_COMPLETED: "agent.external.tool.completed",
  TURN_COMPLETED: "agent.external.turn.completed",
  TURN_FAILED: "agent.external.turn.failed",
  TURN_CANCELLED: "agent.external.turn.cancelled",
  /** Whether one of the programs is ready was found out anew. */
  RUNTIME_PROBED: "agent.external.runtime.probed",
} as const;

export type ExternalAgentEventType = (typeof ExternalAgentEventType)[keyof typeof ExternalAgentEventType];
