import {
  emptyImportStatistics,
  type ImportStatistics,
} from "../../../../../shared/imports/import-statistics.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { countWords } from "../../../libs/count-words.ts";
import type { WriteBlockRow } from "../framework/write-block-row.ts";
import { isNoticeable } from "./is-noticeable.ts";

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.block-writer");

export function calculateStatistics(rows: Iterable<WriteBlockRow>, durationMs: number): ImportStatistics {
  const statistics = emptyImportStatistics();
  for (const row of rows) accumulateStats(statistics, row);
  setWriteDuration(statistics, durationMs);
  return statistics;
}

/** Counts every row as a modified one, whatever became of it. */
export function calculateReparseStatistics(
  rows: readonly WriteBlockRow[],
  durationMs: number,
): ImportStatistics {
  return calculateStatistics(
    rows.map((row) => ({ ...row, diff_type: "modified", changes: [] })),
    durationMs,
  );
}

export function accumulateStats({ datastore, activity }: ImportStatistics, row: WriteBlockRow): void {
  const words = countWords(row.content);
  const chars = row.content.length;
  // Deleted blocks come without a level of their own.
  const root = Number(row.diff_type === "deleted" ? row.container === null : row.level === 1);
  if (row.diff_type !== "deleted") {
    datastore.blockCount += 1;
    datastore.rootBlockCount += root;
    datastore.wordCount += words;
    datastore.charCount += chars;
  }
  switch (row.diff_type) {
    case "added":
      activity.blocksAdded += 1;
      activity.rootBlocksAdded += root;
      activity.wordCountDelta += words;
      activity.charCountDelta += chars;
      break;
    case "modified":
      if (!isNoticeable(row)) {
        activity.blocksTouched = (activity.blocksTouched ?? 0) + 1;
        activity.blocksUnchanged += 1;
        activity.rootBlocksUnchanged += root;
        break;
      }
      activity.blocksModified += 1;
      activity.rootBlocksModified += root;
      break;
    case "deleted":
      activity.blocksDeleted += 1;
      activity.rootBlocksDeleted += root;
      activity.wordCountDelta -= words;
      activity.charCountDelta -= chars;
      break;
    case "unchanged":
      activity.blocksUnchanged += 1;
      activity.rootBlocksUnchanged += root;
  }
}

export function setWriteDuration({ timing }: ImportStatistics, durationMs: number): void {
  timing.totalDuration = durationMs;
  timing.stages.databaseWrite = durationMs;
  timing.workers.dbWriteWorker = durationMs;
}

/** A datastore's rows in the vault. */
export interface BlockCounts {
  readonly before: number;
  readonly after: number;
  /** Only for a write that is limited to a region. */
  readonly region: number | undefined;
}

/** Notes how many rows there really are, and whether what was written accounts for all of them. */
export function applyDeletionAccounting(
  { activity }: ImportStatistics,
  datastoreId: number,
  { before, after, region }: BlockCounts,
  actualDeletedRows: number,
): void {
  const expectedAfter = before + activity.blocksAdded - actualDeletedRows;
  activity.actualBlocksDeleted = actualDeletedRows;
  activity.cascadeDeletedBlocks = Math.max(0, actualDeletedRows - activity.blocksDeleted);
  activity.actualBlockCountAfter = region ?? after;
  if (after === expectedAfter) return;
  activity.countIdentityResidual = after - expectedAfter;
  log.error(
    "Block count identity violated: rows appeared or vanished outside the writer's accounting (log-and-confess; escalation to abort is a filed follow-up)",
    {
      datastoreId,
      beforeCount: before,
      afterCount: after,
      expectedAfter,
      residual: activity.countIdentityResidual,
      insertedCount: activity.blocksAdded,
      labeledDeleteCount: activity.blocksDeleted,
      actualDeletedRows,
    },
  );
}
