/** What the runs of external agent programs report. */
export const ExternalAgentEventType = {
  SESSION_STARTED: "agent.external.session.started",
  TURN_STARTED: "agent.external.turn.started",
  CONTENT_DELTA: "agent.external.content.delta",
  TOOL_REQUESTED: "agent.external.tool.requested",
  TOOL_COMPLETED: "agent.external.tool.completed",
  APPROVAL_REQUESTED: "agent.external.approval.requested",
  APPROVAL_RESOLVED: "agent.external.approval.resolved",
  WARNING: "agent.external.warning",
  ERROR: "agent.external.error",
  TURN_COMPLETED: "agent.external.turn.completed",
  TURN_FAILED: "agent.external.turn.failed",
  TURN_CANCELLED: "agent.external.turn.cancelled",
  /** Whether one of the programs is ready was found out anew. */
  RUNTIME_PROBED: "agent.external.runtime.probed",
  /** How much of a conversation a program is told, in numbers alone. */
  CONTEXT_ASSEMBLY: "agent.external.context.assembly",
  CONSENT_GRANTED: "agent.external.consent.granted",
  CONSENT_REVOKED: "agent.external.consent.revoked",
} as const;

export type ExternalAgentEventType = (typeof ExternalAgentEventType)[keyof typeof ExternalAgentEventType];
