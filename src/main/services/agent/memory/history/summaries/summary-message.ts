import type { AgentMessage } from "../../messages/agent-message.ts";
import { messageContentToText } from "./message-content-to-text.ts";

export interface SummaryMessage extends Pick<AgentMessage, "id" | "role" | "attachments"> {
  readonly content: unknown;
  readonly createdAt: Date;
}

/** A message as a new conversation takes it over. */
export interface VerbatimMessage extends Pick<AgentMessage, "role" | "attachments"> {
  readonly content: string;
  readonly timestamp: Date;
}

export function toVerbatimMessage({
  role,
  content,
  createdAt,
  attachments,
}: SummaryMessage): VerbatimMessage {
  const message = { role, content: messageContentToText(content), timestamp: createdAt };
  return { ...message, ...(attachments && { attachments }) };
}
