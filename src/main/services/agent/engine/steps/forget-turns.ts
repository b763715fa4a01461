import type { ModelMessage } from "ai";
import { estimateMessageTokens } from "../../memory/context/tool-results/estimate-message-tokens.ts";
import { findMostForEach } from "../../memory/context/tool-results/find-most-for-each.ts";

/** Less of a turn helps no model. */
const LEAST_TOKENS_OF_TURN = 100;
/** Characters are no exact measure of tokens, and what is cut off leaves a sign. */
const SPARE_SHARE = 0.1;

/**
 * Leaves out the oldest questions before the latest one, with their answers, until so many tokens are saved. Of the last turn
 * that has to go, the beginning stays where there is room for it.
 */
export function forgetTurns(messages: readonly ModelMessage[], excess: number): readonly ModelMessage[] {
  const questionAt = messages.findLastIndex(({ role }) => role === "user");
  const begin = messages.findIndex(({ role }) => role !== "system");
  let turnAt = begin;
  let end = begin;
  let saved = 0;
  while (end < questionAt && (saved < excess || messages[end]?.role !== "user")) {
    if (messages[end]?.role === "user") turnAt = end;
    saved += estimateMessageTokens(messages[end]!);
    end += 1;
  }
  const rest = shortenTurn(messages.slice(turnAt, end), (saved - excess) * (1 - SPARE_SHARE));
  return messages.toSpliced(begin, end - begin, ...rest);
}

function shortenTurn(turn: readonly ModelMessage[], budget: number): readonly ModelMessage[] {
  if (budget < LEAST_TOKENS_OF_TURN) return [];
  const sizes = turn.map(estimateMessageTokens);
  const most = findMostForEach(sizes, budget) ?? budget;
  const shortened = turn.map((message, index) => shortenText(message, most / sizes[index]!));
  return shortened.includes(undefined) ? [] : (shortened as ModelMessage[]);
}

/** Nothing for pictures and files: they have no beginning. */
function shortenText(message: ModelMessage, share: number): ModelMessage | undefined {
  const { content } = message;
  if (share >= 1) return message;
  if (typeof content !== "string") return undefined;
  const begun = content.slice(0, Math.floor(content.length * share)).toWellFormed();
  return { ...message, content: `${begun} […]` } as ModelMessage;
}
