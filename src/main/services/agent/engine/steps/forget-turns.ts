import type { ModelMessage, SystemModelMessage } from "ai";
import { findMostForEach } from "../../../../libs/find-most-for-each.ts";
import { NOTHING_READS_ON, tellPart } from "../../../vault-query/reading/tell-part.ts";
import { estimateMessageTokens } from "../../memory/context/tool-results/estimate-message-tokens.ts";
import { toInjectedSummary } from "../../memory/history/injected-summary.ts";

/** Less of a turn helps no model. */
const LEAST_TOKENS_OF_TURN = 50;
/** Characters are no exact measure of tokens, and what is cut off leaves a sign. */
const SPARE_SHARE = 0.1;
const READS_ON = { readsOn: NOTHING_READS_ON };
/** Stands for what is left out. */
const REST = toInjectedSummary(tellPart("", { goesOn: true, ...READS_ON })) as SystemModelMessage;
const REST_TOKENS = estimateMessageTokens(REST);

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
  while (end < questionAt && (saved < excess + REST_TOKENS || messages[end]?.role !== "user")) {
    if (messages[end]?.role === "user") turnAt = end;
    saved += estimateMessageTokens(messages[end]!);
    end += 1;
  }
  // A few words take less room than to say that they are left out.
  if (saved <= REST_TOKENS) return messages;
  const isOnlyTurn = turnAt === begin;
  const room = saved - excess - (isOnlyTurn ? 0 : REST_TOKENS);
  const beginning = shortenTurn(messages.slice(turnAt, end), room * (1 - SPARE_SHARE));
  const tellsRest = isOnlyTurn && beginning.length > 0;
  return messages.toSpliced(begin, end - begin, ...(tellsRest ? [] : [REST]), ...beginning);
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
  const most = Math.floor(content.length * share);
  return { ...message, content: tellPart(content, { most, ...READS_ON }) } as ModelMessage;
}
