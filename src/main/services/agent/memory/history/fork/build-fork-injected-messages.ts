import { randomUUID } from "node:crypto";
import type { VerbatimMessage } from "../summaries/summary-message.ts";
import type { InjectedMessage } from "./fork-memory-writer.ts";

/** The summary stands before the messages that follow it, also where time alone orders them. */
export function buildForkInjectedMessages(
  sourceThreadId: string,
  summary: string,
  verbatimMessages: readonly VerbatimMessage[],
): InjectedMessage[] {
  // Messages of the same time are ordered by their ids.
  const ids = verbatimMessages.map(() => randomUUID()).sort();
  const copies = verbatimMessages.map(({ timestamp, ...message }, index) => ({
    ...message,
    id: ids[index]!,
    createdAt: timestamp,
  }));
  if (!summary) return copies;
  const [first] = copies;
  const carryover: InjectedMessage = {
    id: randomUUID(),
    role: "system",
    content: summary,
    createdAt: first ? new Date(first.createdAt.getTime() - 1) : new Date(),
    metadata: { type: "context-carryover", sourceThreadId },
  };
  return [carryover, ...copies];
}
