import { Cron } from "croner";
import { LOCAL_TIMEZONE, type ScheduledTaskConfig } from "./scheduled-task-config.ts";

type Schedule = Pick<ScheduledTaskConfig, "cronExpression" | "timezone">;

/** Fails with the reason when an expression or its time zone makes no sense. */
export function checkSchedule({ cronExpression, timezone }: Schedule): void {
  const validation = Cron.validate(cronExpression, zoneOf(timezone));
  // A point in time is no schedule, although the parser takes one.
  const isDate = validation.valid && new Cron(cronExpression).getPattern() === undefined;
  if (validation.valid && !isDate) return;
  const reason = validation.valid ? "It is not a cron expression" : validation.message;
  const zone = timezone ? ` in time zone "${timezone}"` : "";
  throw new Error(`Invalid schedule "${cronExpression}"${zone}: ${reason}`);
}

/**
 * Calls back whenever the schedule is due, except while the call before is still being worked on. It looks at the
 * clock at least twice a minute, so a machine that slept or whose clock was set finds back to its schedule.
 */
export function startTaskTimer(
  { cronExpression, timezone }: Schedule,
  onDue: () => Promise<void>,
  onError: (error: unknown) => void,
): Cron {
  return new Cron(cronExpression, { ...zoneOf(timezone), protect: true, catch: onError }, onDue);
}

export function nextRunOf({ cronExpression, timezone }: Schedule): Date | undefined {
  return new Cron(cronExpression, zoneOf(timezone)).nextRun() ?? undefined;
}

function zoneOf(timezone: string | undefined): { timezone?: string } {
  return timezone && timezone !== LOCAL_TIMEZONE ? { timezone } : {};
}
