/*
 * Puts a task's due date and reminders into one comma-separated phrase, which is empty when there
 * are neither.
 */
import type { TaskDates } from "./date-tasks.ts";

const DAY = new Intl.DateTimeFormat("en-GB", { dateStyle: "long" });
const MOMENT = new Intl.DateTimeFormat("en-GB", { dateStyle: "long", timeStyle: "short" });

/** "due 1 March 2024, reminder on 28 February 2024 at 09:00" */
export function writeTaskDates({ due, isDueOnDay, reminders }: TaskDates): string {
  // A due time of null adds no part, so no stray comma appears.
  return [
    ...(due === null ? [] : [`due ${(isDueOnDay ? DAY : MOMENT).format(due)}`]),
    ...reminders.map((time) => `reminder on ${MOMENT.format(time)}`),
  ].join(", ");
}
