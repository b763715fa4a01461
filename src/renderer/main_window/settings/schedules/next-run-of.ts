/*
 * Works out when an enabled task comes round next; paused tasks and expressions that croner
 * rejects give null.
 */
import { Cron } from "croner";
import type { Task } from "./tasks.ts";

export function nextRunOf({ cronExpression, timezone, enabled }: Task): Date | null {
  if (!enabled) return null;
  const zone = timezone && timezone !== "local" ? { timezone } : {};
  try {
    return new Cron(cronExpression, zone).nextRun();
  } catch {
    return null;
  }
}
