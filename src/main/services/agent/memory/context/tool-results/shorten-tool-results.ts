import type { ModelMessage } from "ai";
import { estimateMessageTokens, toText } from "./estimate-message-tokens.ts";

/** Leaves away the ends of tools' results until they take no more than about so many tokens. */
export function shortenToolResults(
  messages: readonly ModelMessage[],
  budget: number,
): readonly ModelMessage[] {
  const tokens = messages.reduce((sum, message) => sum + estimateMessageTokens(message), 0);
  return tokens <= budget
    ? messages
    : messages.map((message) => shortenToolMessage(message, budget / tokens));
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
