import type { ModelMessage } from "ai";
import { canBeShortened } from "./can-be-shortened.ts";
import { estimateContentPartTokens, toText } from "./estimate-message-tokens.ts";
import { findMostForEach } from "./find-most-for-each.ts";

/** Leaves away the ends of the longest of tools' results until all take no more than about so many tokens. */
export function shortenToolResults(
  messages: readonly ModelMessage[],
  budget: number,
): readonly ModelMessage[] {
  const sizes = messages.flatMap(({ content }) =>
    typeof content === "string" ? [] : content.map(estimateContentPartTokens),
  );
  const most = findMostForEach(sizes, budget);
  return most === undefined ? messages : messages.map((message) => shortenToolMessage(message, most));
}

function shortenToolMessage(message: ModelMessage, most: number): ModelMessage {
  if (message.role !== "tool") return message;
  return {
    ...message,
    content: message.content.map((part) => {
      const size = estimateContentPartTokens(part);
      if (!canBeShortened(part) || size <= most) return part;
      const text = toText("value" in part.output ? part.output.value : part.output);
      const begin = text.slice(0, Math.floor((text.length * most) / size)).toWellFormed();
      const value = `${begin}\n[Only the first ${begin.length} of ${text.length} characters had room. To read the rest, ask for less at a time.]`;
      return { ...part, output: { type: "text" as const, value } };
    }),
  };
}
