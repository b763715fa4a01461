/** The durable record of an agent run, as opposed to its live events. */
export const AgentRunEventType = {
  EXECUTION_STARTED: "agent.execution.started",
  EXECUTION_COMPLETED: "agent.execution.completed",
  EXECUTION_FAILED: "agent.execution.failed",
  EXECUTION_CANCELLED: "agent.execution.cancelled",
  CONTEXT_ASSEMBLY: "agent.context.assembly",
  STEP_STARTED: "agent.step.started",
  STEP_FINISHED: "agent.step.finished",
  MODEL_CALL: "agent.model.call",
  STREAM_ABORTED: "agent.stream.aborted",
  TOOL_INVOKE: "agent.tool.invoke",
  TOOL_RESULT: "agent.tool.result",
  TOOL_SEARCH_DECISION: "agent.tool-search.decision",
  TOOL_SEARCH_RESULT: "agent.tool-search.result",
  POLICY_DECISION: "agent.policy.decision",
  HITL_REQUESTED: "agent.hitl.requested",
  HITL_RESOLVED: "agent.hitl.resolved",
  COST_PREVIEW_REQUESTED: "agent.cost-preview.requested",
  COST_PREVIEW_RESOLVED: "agent.cost-preview.resolved",
  MCP_ELICITATION_RESOLVED: "agent.mcp.elicitation.resolved",
  RECEIPT_PERSISTED: "agent.receipt.persisted",
  EVAL_COMPLETED: "agent.eval.completed",
} as const;

/**
 * Shares its name with the object above, so one import gives both the values and their union. The
 * union is derived from the entries: a new one widens it by itself. This rests on `as const`,
 * without which each value would be a plain `string` and a misspelt event type such as
 * "agent.step.start" would pass.
 */
export type AgentRunEventType = (typeof AgentRunEventType)[keyof typeof AgentRunEventType];
