/** The durable record of an agent run, as opposed to its live events. */
export const AgentRunEventType = {
  TOOL_RESULT: "agent.tool.result",
  RECEIPT_PERSISTED: "agent.receipt.persisted",
} as const;

export type AgentRunEventType = (typeof AgentRunEventType)[keyof typeof AgentRunEventType];
