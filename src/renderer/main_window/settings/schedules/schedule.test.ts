/*
 * Checks how cron expressions are told in words, and that simple ones survive being read and
 * written. The expected texts are English, so the weekday names need an English default locale.
 */
import { expect, it } from "vitest";
import { describeSchedule, parseSchedule, toCronExpression } from "./schedule.ts";

// "7,6" becomes 0 and 6, hence Sunday first. The last four cannot be expressed as a Schedule.
it.each([
  ["* * * * *", "Every minute"],
  ["*/15 * * * *", "Every 15 minutes"],
  ["0 */2 * * *", "Every 2 hours"],
  ["5 * * * *", "Every hour at 5 minutes past"],
  ["30 3 * * *", "Every day at 3:30 AM"],
  ["0 9 * * 1-5", "Every weekday at 9:00 AM"],
  ["0 9 * * 7,6", "Every Sunday and Saturday at 9:00 AM"],
  ["0 4 1 * *", "On day 1 of every month at 4:00 AM"],
  ["0 4 1 6 *", "At times of its own"],
  ["0 4 1 * 1", "At times of its own"],
  ["0 0 4 * * *", "At times of its own"],
  ["0 4 * * MON#1", "At times of its own"],
])("%s is told as “%s”", (expression, text) => {
  expect(describeSchedule(expression)).toBe(text);
});

it("names a time zone of its own", () =>
  expect(describeSchedule("0 3 * * *", "UTC")).toBe("Every day at 3:00 AM (UTC)"));

// Ranges are absent because "1-5" would be written back as "1,2,3,4,5".
it.each(["*/15 * * * *", "0 */2 * * *", "5 * * * *", "30 3 * * *", "0 9 * * 1,4", "0 4 1 * *"])(
  "%s stays the same when it is read and written",
  (expression) => expect(toCronExpression(parseSchedule(expression)!)).toBe(expression),
);
