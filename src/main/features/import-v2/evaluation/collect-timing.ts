/*
 * Prefers the stage times stored in the temporary database and falls back to the import statistics
 * when that query fails or no stage has both a start and an end.
 */
import type { Timing } from "../../../../../shared/imports/evaluation-report.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { EvaluationReportInput } from "./evaluation-report-input.ts";

/** How long each stage took that has ended. */
export async function collectTiming({ tempDb, statistics, logger }: EvaluationReportInput): Promise<Timing> {
  try {
    // A stage that seems to end before it started, as after a clock change, counts as 0 and not as
    // negative time.
    const stages = (await tempDb.getAllStageStats()).flatMap(({ stage, startedAt, completedAt }) =>
      startedAt === null || completedAt === null
        ? []
        : [[stage, Math.max(0, completedAt - startedAt)] as const],
    );
    if (stages.length > 0) {
      const totalDurationMs = stages.reduce((sum, [, duration]) => sum + duration, 0);
      return { totalDurationMs, stages: Object.fromEntries(stages) };
    }
  } catch (error) {
    const failure = "stage_stats query failed, falling back to ImportStatistics";
    logger.debug(failure, { error: messageOf(error) });
  }
  const { totalDuration, stages } = statistics.timing;
  return { totalDurationMs: totalDuration, stages: { ...stages } };
}
