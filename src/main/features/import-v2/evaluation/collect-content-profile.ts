/*
 * Sums up the staged blocks with a few SQL aggregates over new_state and hierarchy. The totals and
 * depth must succeed, or the error reaches the caller. The entity types and the median may fail
 * alone and then fall back to a substitute.
 */
import type { ContentProfile } from "../../../../../shared/imports/evaluation-report.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { TempDatabase } from "../framework/temp-database.ts";
import type { EvaluationReportInput } from "./evaluation-report-input.ts";
import { roundTo } from "./round-to.ts";

interface BlockTotals {
  readonly blocks: number;
  readonly roots: number;
  readonly min: number;
  readonly max: number;
  readonly mean: number;
  readonly total: number;
  /**
   * Milliseconds since the epoch, null when no block has such a date.
   */
  readonly earliest: number | null;
  readonly latest: number | null;
}

/**
 * Aggregates other than COUNT give NULL over no rows, so the numbers fall back to 0. The dates
 * stay null, to tell "none" from the epoch.
 */
const SELECT_TOTALS = `
  SELECT COUNT(*) AS blocks, COALESCE(SUM(is_boundary = 1), 0) AS roots,
    COALESCE(MIN(LENGTH(content)), 0) AS min, COALESCE(MAX(LENGTH(content)), 0) AS max,
    COALESCE(AVG(LENGTH(content)), 0) AS mean, COALESCE(SUM(LENGTH(content)), 0) AS total,
    MIN(ctime) AS earliest, MAX(mtime) AS latest
  FROM new_state`;

/** Describes the blocks that an import made, whatever became of them in the vault. */
export function collectContentProfile({ tempDb, logger }: EvaluationReportInput): ContentProfile {
  // An aggregate without GROUP BY yields one row even for an empty table, which is why the result
  // is taken as present.
  const { blocks, roots, min, max, mean, total, earliest, latest } = tempDb.get<BlockTotals>(SELECT_TOTALS)!;
  const depth = tempDb.get<{ max: number; mean: number }>(
    "SELECT COALESCE(MAX(level), 0) AS max, COALESCE(AVG(level), 0) AS mean FROM hierarchy",
  )!;
  // Keeps a failing detail from costing the whole profile, and leaves only a debug line.
  const attempt = <Value>(failure: string, fallback: Value, measure: () => Value): Value => {
    try {
      return measure();
    } catch (error) {
      logger.debug(failure, { error: messageOf(error) });
      return fallback;
    }
  };
  return {
    totalBlocks: blocks,
    tempDbStageRoots: roots,
    blocksByStructureType: countBlocksBy(tempDb, "structure_type"),
    blocksByEntityType: attempt("json_extract for entity type failed", {}, () =>
      countBlocksBy(tempDb, "json_extract(metadata, '$.entity.type')"),
    ),
    hierarchyDepth: { max: depth.max, mean: roundTo(depth.mean, 2) },
    contentLength: {
      min,
      max,
      mean: roundTo(mean, 2),
      median: attempt("Median content length query failed, falling back to mean", mean, () =>
        findMedianLength(tempDb, blocks, mean),
      ),
      total,
    },
    dateRange:
      earliest === null || latest === null
        ? null
        : { earliest: new Date(earliest).toISOString(), latest: new Date(latest).toISOString() },
  };
}

/**
 * The expression becomes part of the SQL, so pass constants only. Blocks without a value are left
 * out, so the counts may add up to less than all blocks: five blocks with two notes give { note: 2
 * }.
 */
function countBlocksBy(tempDb: TempDatabase, expression: string): Record<string, number> {
  const rows = tempDb.all<{ value: string | null; count: number }>(
    `SELECT ${expression} AS value, COUNT(*) AS count FROM new_state GROUP BY value`,
  );
  return Object.fromEntries(rows.flatMap(({ value, count }) => (value === null ? [] : [[value, count]])));
}

/**
 * Takes one element and averages nothing: of five lengths the third, of four also the third, as
 * both halves round down to offset 2. Without a row it returns the mean.
 */
function findMedianLength(tempDb: TempDatabase, blocks: number, mean: number): number {
  const middle = tempDb.get<{ length: number }>(
    "SELECT LENGTH(content) AS length FROM new_state ORDER BY length LIMIT 1 OFFSET ?",
    Math.floor(blocks / 2),
  );
  return middle?.length ?? mean;
}
