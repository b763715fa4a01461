import { computeDistributionStats } from "../../../../shared/distribution-stats.ts";
import { getSizeBucket } from "../../../../shared/vocabulary/size-bucket.ts";
import { countUp, type Tally } from "../../../ai-conversations/tally.ts";
import type { TemporalFacet, ThreadingFacet } from "./mbox-source-analysis.ts";

export const TOP_SENDERS = 100;
export const TOP_X_HEADERS = 50;
const DAY_MS = 86_400_000;

/** The largest counts, largest first; of equal ones those that were met first. */
export function keepLargest(tally: Tally, count: number): Tally {
  const entries = Object.entries(tally).toSorted(([, one], [, other]) => other - one);
  return Object.fromEntries(entries.slice(0, count));
}

export function countDays({ earliestDate, latestDate }: Partial<TemporalFacet>): number {
  if (!earliestDate || !latestDate) return 0;
  return Math.round((Date.parse(latestDate) - Date.parse(earliestDate)) / DAY_MS);
}

export function describeThreadSizes(
  perThreadMessageCounts: number[],
): Pick<
  ThreadingFacet,
  "uniqueThreadIds" | "threadSizeDistribution" | "perThreadMessageCounts" | "threadSizeStats"
> {
  const threadSizeDistribution: Tally = {};
  for (const count of perThreadMessageCounts) countUp(threadSizeDistribution, getSizeBucket(count));
  return {
    uniqueThreadIds: perThreadMessageCounts.length,
    threadSizeDistribution,
    perThreadMessageCounts,
    threadSizeStats: computeDistributionStats(perThreadMessageCounts),
  };
}
