import type { ModelMessage } from "ai";
import { estimateMessageTokens } from "../../memory/context/tool-results/estimate-message-tokens.ts";

/** Leaves out the oldest questions before the latest one, with their answers, until so many tokens are saved. */
export function forgetTurns(messages: readonly ModelMessage[], excess: number): readonly ModelMessage[] {
  const questionAt = messages.findLastIndex(({ role }) => role === "user");
  const begin = messages.findIndex(({ role }) => role !== "system");
  let end = begin;
  let saved = 0;
  while (end < questionAt && (saved < excess || messages[end]?.role !== "user")) {
    saved += estimateMessageTokens(messages[end]!);
    end += 1;
  }
  return messages.toSpliced(begin, end - begin);
}
