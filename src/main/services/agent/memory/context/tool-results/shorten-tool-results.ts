import type { ModelMessage } from "ai";
import { estimateContentPartTokens, toText } from "./estimate-message-tokens.ts";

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

/** Short results stay whole, and the others share what is left. Nothing where all have room. */
function findMostForEach(sizes: readonly number[], budget: number): number | undefined {
  let left = budget;
  for (const [index, size] of sizes.toSorted((one, other) => one - other).entries()) {
    const share = left / (sizes.length - index);
    if (size > share) return share;
    left -= size;
  }
  return undefined;
}

function shortenToolMessage(message: ModelMessage, most: number): ModelMessage {
  if (message.role !== "tool") return message;
  return {
    ...message,
    content: message.content.map((part) => {
      const size = estimateContentPartTokens(part);
      if (part.type !== "tool-result" || size <= most) return part;
      const text = toText("value" in part.output ? part.output.value : part.output);
      const begin = text.slice(0, Math.floor((text.length * most) / size)).toWellFormed();
      const value = `${begin}\n[Only the first ${begin.length} of ${text.length} characters had room]`;
      return { ...part, output: { type: "text" as const, value } };
    }),
  };
}
