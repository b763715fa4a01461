import type { ModelMessage } from "ai";

/** What the assistant has said last. Empty when its tools had the last word. */
export function readAnswerText(messages: readonly ModelMessage[]): string {
  const last = messages.at(-1);
  if (last?.role !== "assistant") return "";
  if (typeof last.content === "string") return last.content;
  return last.content.map((item) => (item.type === "text" ? item.text : "")).join("");
}
