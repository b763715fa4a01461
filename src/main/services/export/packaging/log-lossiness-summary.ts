import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import { LOSSINESS_LEVELS } from "../working-database/loss-levels.ts";

export function logLossinessSummary({ logger, tempDb }: Pick<ExportStageContext, "logger" | "tempDb">): void {
  const rows = tempDb.execute<{ level: string; count: number }>(
    "SELECT lossiness_level AS level, COUNT(*) AS count FROM transformations GROUP BY 1",
  );
  const totalTransformations = rows.reduce((total, { count }) => total + count, 0);
  if (totalTransformations === 0) return;
  const counts = new Map(rows.map(({ level, count }) => [level, count]));
  const levels = new Set([...LOSSINESS_LEVELS.filter((level) => counts.has(level)), ...counts.keys()]);
  const shares = [...levels].map((level) => {
    const count = counts.get(level)!;
    return [level.toLowerCase(), `${count} (${((count / totalTransformations) * 100).toFixed(1)}%)`];
  });
  logger.info("Lossiness summary", { totalTransformations, ...Object.fromEntries(shares) });
}
