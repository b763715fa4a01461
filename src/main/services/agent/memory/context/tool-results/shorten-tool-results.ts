import type { ModelMessage, ToolResultPart } from "ai";
import { beginningOf } from "../../../../../libs/beginning-of.ts";
import { type ReadsOn, tellPart } from "../../../../vault-query/reading/tell-part.ts";
import { canBeShortened } from "./can-be-shortened.ts";
import { estimateContentPartTokens, toText } from "./estimate-message-tokens.ts";
import { findMostForEach } from "./find-most-for-each.ts";

/** How a model goes on with a tool's answer of which it reads only this beginning. */
export type FindReadsOn = (answer: ToolResultPart, beginning: string) => ReadsOn;

/** Leaves away the ends of the longest of tools' results until all take no more than about so many tokens. */
export function shortenToolResults(
  messages: readonly ModelMessage[],
  budget: number,
  findReadsOn: FindReadsOn,
): readonly ModelMessage[] {
  const sizes = messages.flatMap(({ content }) =>
    typeof content === "string" ? [] : content.map(estimateContentPartTokens),
  );
  const most = findMostForEach(sizes, budget);
  if (most === undefined) return messages;
  return messages.map((message) => shortenToolMessage(message, most, findReadsOn));
}

function shortenToolMessage(message: ModelMessage, most: number, findReadsOn: FindReadsOn): ModelMessage {
  if (message.role !== "tool") return message;
  return {
    ...message,
    content: message.content.map((part) => {
      const size = estimateContentPartTokens(part);
      if (!canBeShortened(part) || size <= most) return part;
      const text = toText("value" in part.output ? part.output.value : part.output);
      const beginning = beginningOf(text, Math.floor((text.length * most) / size));
      const value = tellPart(beginning, { goesOn: true, readsOn: findReadsOn(part, beginning) });
      return { ...part, output: { type: "text" as const, value } };
    }),
  };
}
