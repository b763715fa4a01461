/*
 * Compares each builder's expression with the exact text expected, then checks that an unknown day
 * throws.
 */
import { expect, it } from "vitest";
import { cronBuilders } from "./cron-builders.ts";

// Days may be mixed in kind, case and spacing and keep their order, hence `6,0` for the weekend. A
// step of 1 is written as a plain `*`.
it.each([
  [cronBuilders.dailyAt(9), "0 9 * * *"],
  [cronBuilders.hourlyAt(5), "5 * * * *"],
  [cronBuilders.onDaysAt(["Monday", " fri ", 0], 8, 15), "15 8 * * 1,5,0"],
  [cronBuilders.everyNMinutes(5), "*/5 * * * *"],
  [cronBuilders.everyNMinutes(1), "* * * * *"],
  [cronBuilders.everyNHours(6), "0 */6 * * *"],
  [cronBuilders.everyNHours(1), "0 * * * *"],
  [cronBuilders.weekdaysAt(7, 30), "30 7 * * 1-5"],
  [cronBuilders.weekendAt(10), "0 10 * * 6,0"],
  [cronBuilders.monthlyAt(15, 14, 30), "30 14 15 * *"],
])("builds %s", (expression, expected) => {
  expect(expression).toBe(expected);
});

it("refuses a day that does not exist", () => {
  expect(() => cronBuilders.onDaysAt(["someday"], 8)).toThrow("Unknown day: someday");
});
