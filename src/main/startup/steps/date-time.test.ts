/*
 * Tests the fixed date forms and the calendar arithmetic, on dates built from local parts so that
 * the written text doesn't depend on the machine's time zone.
 */
import { expect, it } from "vitest";
import { changeDateTime, changeDateTimeByUnit, formatDateTime } from "./date-time.ts";

const date = new Date(2024, 2, 5, 7, 8, 9);

it.each([
  ["YYYY-MM-DD", "2024-03-05"],
  ["YYYY-MM-DDT00:00:00Z", "2024-03-05T00:00:00Z"],
  ["yyyy-MM-dd_HHmmss", "2024-03-05_070809"],
  ["yyyy-MM-dd @ HH:mm:ss", "2024-03-05 @ 07:08:09"],
] as const)("writes a date as %s", (format, text) => {
  expect(formatDateTime(date, format)).toBe(text);
});

it("follows the calendar where a month is too short", () => {
  const lastOfJanuary = new Date(2023, 0, 31);
  // February 2023 has 28 days, so its 31st runs on to March 3.
  expect(changeDateTimeByUnit(lastOfJanuary, "months", 1)).toEqual(new Date(2023, 2, 3));
  expect(lastOfJanuary).toEqual(new Date(2023, 0, 31));
  // Five days before March 5 is February 29 in the leap year 2024, and 9 + 51 seconds fill the
  // minute.
  expect(changeDateTime(date, { days: -5, seconds: 51 })).toEqual(new Date(2024, 1, 29, 7, 9, 0));
});

it("refuses what it does not know", () => {
  expect(() => formatDateTime(date, "DD.MM." as never)).toThrow("Invalid format: DD.MM.");
  expect(() => changeDateTimeByUnit(date, "weeks" as never, 1)).toThrow("Invalid change type: weeks");
});
