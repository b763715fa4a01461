import type { ModelMessage, ToolResultPart } from "ai";
import { takeToRead, takeWithin } from "../../../../../libs/estimate-tokens.ts";
import { findMostForEach } from "../../../../../libs/find-most-for-each.ts";
import { type ReadsOn, tellPart } from "../../../../vault-query/reading/tell-part.ts";
import { canBeShortened } from "./can-be-shortened.ts";
import { estimateContentPartTokens, toText } from "./estimate-message-tokens.ts";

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
      if (!canBeShortened(part) || estimateContentPartTokens(part) <= most) return part;
      const text = toText("value" in part.output ? part.output.value : part.output);
      const room = { chars: text.length, tokens: most };
      const readsOn = findReadsOn(part, takeWithin(text, room));
      const value = tellPart(takeToRead(text, room), { goesOn: true, readsOn });
      return { ...part, output: { type: "text" as const, value } };
    }),
  };
}
