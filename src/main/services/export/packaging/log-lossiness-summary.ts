/*
 * Counts the transformations of an export by lossiness level in one query, and logs each count
 * with its share of the total.
 */
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import { LOSSINESS_LEVELS } from "../working-database/loss-levels.ts";
import { IS_CHANGED } from "../working-database/schema.ts";

// What stayed as it was has lost nothing.
const COUNT_LEVELS = `
  WITH changed AS MATERIALIZED (
    SELECT lossiness_level AS level, COUNT(*) AS count
    FROM transformations INDEXED BY idx_transformations_changed WHERE ${IS_CHANGED} GROUP BY 1
  ),
  counts AS (
    SELECT * FROM changed
    UNION ALL SELECT 'LOSSLESS', (SELECT COUNT(*) FROM transformations) - (SELECT IFNULL(SUM(count), 0) FROM changed)
  )
  SELECT level, SUM(count) AS count FROM counts WHERE count > 0 GROUP BY level`;

/**
 * The query groups changed rows only and gets the unchanged ones by subtraction: of 10 rows with 4
 * changed, 6 are added as `LOSSLESS`. With no rows at all nothing is logged, which also avoids a
 * division by 0.
 */
export function logLossinessSummary({ logger, tempDb }: Pick<ExportStageContext, "logger" | "tempDb">): void {
  const rows = tempDb.execute<{ level: string; count: number }>(COUNT_LEVELS);
  const totalTransformations = rows.reduce((total, { count }) => total + count, 0);
  if (totalTransformations === 0) return;
  const counts = new Map(rows.map(({ level, count }) => [level, count]));
  // Known levels come first, in their fixed order, then others that the table holds.
  const levels = new Set([...LOSSINESS_LEVELS.filter((level) => counts.has(level)), ...counts.keys()]);
  const shares = [...levels].map((level) => {
    const count = counts.get(level)!;
    return [level.toLowerCase(), `${count} (${((count / totalTransformations) * 100).toFixed(1)}%)`];
  });
  logger.info("Lossiness summary", { totalTransformations, ...Object.fromEntries(shares) });
}
