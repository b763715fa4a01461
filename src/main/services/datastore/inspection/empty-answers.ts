import type { HistoryAnswer, HistoryStatsAnswer, ReclaimReportAnswer } from "./inspection-records.ts";

// What is told of a datastore that has no history, or whose history cannot be reached.

export const NOTHING_FOUND = { found: false, reason: "datastore-not-found" } as const;

export const EMPTY_HISTORY: HistoryAnswer = { rows: [], hasMore: false };

export const EMPTY_HISTORY_STATS: HistoryStatsAnswer = {
  series: [],
  latest: { totalBlocks: 0, rootBlocks: 0, wordCount: 0, characterCount: 0 },
  cumulative: { addedBlocks: 0, changedBlocks: 0, deletedBlocks: 0 },
};

export const EMPTY_RECLAIM_REPORT: ReclaimReportAnswer = {
  links: [],
  prunableCount: 0,
  totalReclaimBytes: 0,
  keptCount: 0,
  prunedCount: 0,
  reclaimedBytesToDate: 0,
};
