import type { AgentMessage } from "../../messages/agent-message.ts";
import { messageContentToText } from "./message-content-to-text.ts";

/** What goes along with a text: its files, the sources that it cites, and the entries to which it leads. */
type Companions = Pick<AgentMessage, "attachments" | "promptProjection" | "ir">;

export interface SummaryMessage extends Pick<AgentMessage, "id" | "role">, Companions {
  readonly content: unknown;
  readonly createdAt: Date;
}

/** A message as a new conversation takes it over. */
export interface VerbatimMessage extends Pick<AgentMessage, "role">, Companions {
  readonly content: string;
  readonly timestamp: Date;
}

export function toVerbatimMessage({
  id: _ofTheFormer,
  content,
  createdAt: timestamp,
  ...message
}: SummaryMessage): VerbatimMessage {
  return { ...message, content: messageContentToText(content), timestamp };
}
