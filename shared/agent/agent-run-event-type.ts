/** The durable record of an agent run, as opposed to its live events. */
export const AgentRunEventType = {
  TOOL_RESULT: "agent.tool.result",
} as const;

export type AgentRunEventType = (typeof AgentRunEventType)[keyof typeof AgentRunEventType];
