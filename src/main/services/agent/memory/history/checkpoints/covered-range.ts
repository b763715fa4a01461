import { digestOf } from "../../digest.ts";
import type { MessagePosition } from "../message-position.ts";
import { type SummaryCheckpoint, startOf } from "./summary-checkpoint.ts";

export interface CoveredRange {
  readonly threadId: string;
  readonly startMessageId: string;
  readonly startCreatedAt: string;
  readonly endMessageId: string;
  readonly endCreatedAt: string;
  readonly messageCount: number;
  /** The same for the same messages of a conversation. */
  readonly rangeHash: string;
}

/** The oldest message first. They may follow on an earlier summary, whose stretch is then part of the range. */
export function buildCoveredRange(
  threadId: string,
  messages: readonly MessagePosition[],
  continues?: SummaryCheckpoint,
): CoveredRange {
  const start = continues ? startOf(continues) : messages[0];
  const end = messages.at(-1);
  if (!start || !end) throw new Error("Cannot build a summary checkpoint range without messages");
  return withHash({
    threadId,
    startMessageId: start.id,
    startCreatedAt: start.createdAt,
    endMessageId: end.id,
    endCreatedAt: end.createdAt,
    messageCount: (continues?.coveredMessageCount ?? 0) + messages.length,
  });
}

function withHash(range: Omit<CoveredRange, "rangeHash">): CoveredRange {
  return { ...range, rangeHash: digestOf(JSON.stringify(Object.values(range))) };
}

/** The same stretch in a copy of its conversation, where the messages have other ids. */
export function moveCoveredRange(
  { coveredStartCreatedAt, coveredEndCreatedAt, coveredMessageCount }: SummaryCheckpoint,
  place: Pick<CoveredRange, "threadId" | "startMessageId" | "endMessageId">,
): CoveredRange {
  return withHash({
    threadId: place.threadId,
    startMessageId: place.startMessageId,
    startCreatedAt: coveredStartCreatedAt,
    endMessageId: place.endMessageId,
    endCreatedAt: coveredEndCreatedAt,
    messageCount: coveredMessageCount,
  });
}
