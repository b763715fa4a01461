/** What becomes of the models that the assistant can use. */
export const AgentStatusEventType = {
  /** Its providers were set up anew, or one of them is gone. */
  STATUS_CHANGED: "agent:status-changed",
  /** Another provider has become the default. */
  PROVIDER_CHANGED: "agent:provider-changed",
  /** A model on the internet has got something to read. */
  TEXTS_SENT: "agent:texts-sent",
} as const;

export type AgentStatusEventType = (typeof AgentStatusEventType)[keyof typeof AgentStatusEventType];
