import type { TaskDates } from "../../../../shared/reading/text/date-tasks.ts";
import { formatDay, formatMoment } from "../formats/times.ts";

/** "Due 3 Mar 2024 · Reminder on 2 March 2024 at 14:05" */
export const writeTaskDates = ({ due, isDueOnDay, reminders }: TaskDates): string =>
  [
    ...(due === null ? [] : [`Due ${(isDueOnDay ? formatDay : formatMoment)(due)}`]),
    ...reminders.map((time) => `Reminder on ${formatMoment(time)}`),
  ].join(" · ");
