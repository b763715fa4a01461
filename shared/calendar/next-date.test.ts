/*
 * Checks the estimate of the next date, which steps from the start by whole intervals, against a
 * fixed day.
 */
import { expect, it } from "vitest";
import { findNextDate } from "./next-date.ts";

const day = (text: string) => new Date(`${text}T00:00`);
const TODAY = day("2024-05-15").getTime();

// Steps that land on another day of the month are passed over: a year after February 29, 2024
// would be March 1, so 2028 comes next. With a COUNT of 14, May 15 would be the fifteenth date.
it.each([
  ["a birthday", "1970-06-02", { FREQ: "YEARLY" }, "2024-06-02"],
  ["a birthday that was yesterday", "1970-05-14", { FREQ: "YEARLY" }, "2025-05-14"],
  ["one on a leap day", "2000-02-29", { FREQ: "YEARLY" }, "2028-02-29"],
  ["every other Wednesday", "2024-05-01", { FREQ: "WEEKLY", INTERVAL: "2" }, "2024-05-15"],
  ["the 31st of a month", "2023-01-31", { FREQ: "MONTHLY" }, "2024-05-31"],
  ["a series that has yet to begin", "2024-07-01", { FREQ: "DAILY" }, "2024-07-01"],
  ["one that has come as often as it should", "2024-05-01", { FREQ: "DAILY", COUNT: "14" }, undefined],
  ["one that has ended", "2020-01-01", { FREQ: "WEEKLY", UNTIL: "20240514T220000Z" }, undefined],
])("finds when %s comes next", (_, start, rule, next) => {
  expect(findNextDate(day(start), rule, TODAY)).toEqual(next === undefined ? undefined : day(next));
});
