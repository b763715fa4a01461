import { expect, it } from "vitest";
import { describeRecurrence } from "./describe-recurrence.ts";

it.each([
  [{ FREQ: "DAILY" }, "Every day"],
  [{ FREQ: "WEEKLY", INTERVAL: "2", BYDAY: "MO,WE,FR" }, "Every 2 weeks on Monday, Wednesday and Friday"],
  [{ FREQ: "MONTHLY", BYDAY: "-1TU", COUNT: "5" }, "Every month on the last Tuesday, 5 times"],
  [{ FREQ: "YEARLY", UNTIL: "20250301T230000Z" }, "Every year, until Mar 1, 2025"],
  [{ FREQ: "DAILY", COUNT: "1" }, ""],
  [{}, ""],
])("says %o in words", (rule, words) => {
  expect(describeRecurrence(rule)).toBe(words);
});
