import type { ModelMessage } from "ai";
import { estimateMessageTokens, toText } from "./estimate-message-tokens.ts";

/** Notes take room too, and characters are no exact measure of tokens. */
const SPARE_SHARE = 0.1;

/** Leaves away the ends of tools' results until they take so many tokens less. */
export function shortenToolResults(messages: readonly ModelMessage[], excess: number): ModelMessage[] {
  const tokens = messages.reduce((sum, message) => sum + estimateMessageTokens(message), 0);
  const share = Math.max(0, 1 - excess / Math.max(tokens, 1) - SPARE_SHARE);
  return messages.map((message) => shortenToolMessage(message, share));
}

function shortenToolMessage(message: ModelMessage, share: number): ModelMessage {
  if (message.role !== "tool") return message;
  return {
    ...message,
    content: message.content.map((part) => {
      if (part.type !== "tool-result") return part;
      const text = toText("value" in part.output ? part.output.value : part.output);
      const begin = text.slice(0, Math.floor(text.length * share)).toWellFormed();
      const value = `${begin}\n[Only the first ${begin.length} of ${text.length} characters had room]`;
      return { ...part, output: { type: "text" as const, value } };
    }),
  };
}
