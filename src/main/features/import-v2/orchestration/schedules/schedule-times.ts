import { Cron } from "croner";
import {
  LOCAL_TIMEZONE,
  type ScheduledTaskConfig,
} from "../../../../services/scheduler/scheduled-task-config.ts";

type Schedule = Pick<ScheduledTaskConfig, "cronExpression" | "timezone">;

export type ScheduleCadence =
  | { readonly kind: "invalid-cron"; readonly reason: string }
  | {
      readonly kind: "rejected";
      readonly reason: string;
      readonly effectiveIntervalMs: number;
      readonly floorMs: number;
    }
  | { readonly kind: "ok"; readonly effectiveIntervalMs: number; readonly floorMs: number };

const MS_PER_MINUTE = 60_000;
/** A folder is walked whole each time. */
const CADENCE_FLOOR_MS = 15 * MS_PER_MINUTE;
const MEASURED_RUNS = 12;

/** Whether a folder may be read as often as this. */
export function evaluateScheduleCadence(schedule: Schedule): ScheduleCadence {
  const { cronExpression, timezone } = schedule;
  const effectiveIntervalMs = measureCronMinimumInterval(cronExpression, { timezone });
  if (effectiveIntervalMs === null) {
    return { kind: "invalid-cron", reason: `Invalid cron expression "${cronExpression}".` };
  }
  const measured = { effectiveIntervalMs, floorMs: CADENCE_FLOOR_MS };
  if (effectiveIntervalMs >= CADENCE_FLOOR_MS) return { kind: "ok", ...measured };
  const [interval, floor] = [effectiveIntervalMs, CADENCE_FLOOR_MS].map(describeMinutes);
  const reason = `This schedule would read the folder every ${interval}. Choose at least ${floor} between two runs.`;
  return { kind: "rejected", reason, ...measured };
}

/** The shortest time between two of the next runs; null without two of them. */
export function measureCronMinimumInterval(
  cronExpression: string,
  { timezone }: Pick<Schedule, "timezone"> = {},
): number | null {
  try {
    const runs = toCron({ cronExpression, timezone }).nextRuns(MEASURED_RUNS);
    const gaps = runs.slice(1).map((run, index) => run.getTime() - runs[index]!.getTime());
    const positive = gaps.filter((gap) => gap > 0);
    return positive.length > 0 ? Math.min(...positive) : null;
  } catch {
    return null;
  }
}

/** When the task was last due, in milliseconds since the epoch. */
export function findLastDueTime(schedule: Schedule, now = Date.now()): number | undefined {
  // The search leaves out the moment that it starts from.
  return toCron(schedule)
    .previousRuns(1, new Date(now + 1))[0]
    ?.getTime();
}

function toCron({ cronExpression, timezone }: Schedule): Cron {
  return new Cron(cronExpression, timezone && timezone !== LOCAL_TIMEZONE ? { timezone } : {});
}

function describeMinutes(durationMs: number): string {
  const minutes = Math.round(durationMs / MS_PER_MINUTE);
  if (minutes < 1) return "few seconds";
  return minutes === 1 ? "minute" : `${minutes} minutes`;
}
