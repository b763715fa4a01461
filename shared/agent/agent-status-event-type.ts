/** What becomes of the models that the assistant can use, and of its work. */
export const AgentStatusEventType = {
  /** Its providers were set up anew, or one of them is gone. */
  STATUS_CHANGED: "agent:status-changed",
  /** Another provider has become the default. */
  PROVIDER_CHANGED: "agent:provider-changed",
  /** A model on the internet has got something to read. */
  TEXTS_SENT: "agent:texts-sent",
  /** A run has ended, and what it has changed can be listed. */
  CHANGES_LISTED: "agent:changes-listed",
} as const;

export type AgentStatusEventType = (typeof AgentStatusEventType)[keyof typeof AgentStatusEventType];
