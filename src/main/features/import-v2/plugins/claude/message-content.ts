import type { ClaudeMessage, ContentEntry } from "./export-records.ts";

/** Stands in the plain text of a message for all that is no text. */
const STAND_IN = /```\s*This block is not supported on your current device yet\.\s*```/g;

/** What a message consists of. Some exports tell its text only as a whole. */
export function entriesOf({ content, text }: ClaudeMessage): readonly ContentEntry[] {
  const entries = content ?? [];
  const whole = text?.replace(STAND_IN, "") ?? "";
  if (whole.trim() === "" || entries.some((entry) => textOf(entry).trim() !== "")) return entries;
  return [...entries, { type: "text", text: whole } as ContentEntry];
}

/** What an entry says in the conversation: nothing for thoughts and tools. */
export const textOf = ({ type, text }: ContentEntry): string =>
  type === "text" || type === "voice_note" ? (text ?? "") : "";

export function extractFaithfulContent(message: ClaudeMessage): string {
  return entriesOf(message)
    .map(textOf)
    .filter((text) => text.trim() !== "")
    .join("\n\n");
}

export function countNonEmptyTextMessages(messages: readonly ClaudeMessage[]): number {
  return messages.filter((message) => entriesOf(message).some((entry) => textOf(entry).trim() !== "")).length;
}

/** The tool that writes documents beside the conversation. */
export const isArtifactCall = ({ type, name }: ContentEntry): boolean =>
  type === "tool_use" && name === "artifacts";
