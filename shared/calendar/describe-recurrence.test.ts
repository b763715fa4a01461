/*
 * Checks how recurrence rules are put into words and which last day is read from their UNTIL, the
 * latter under stubbed time zones.
 */
import { afterEach, expect, it, vi } from "vitest";
import { readRule } from "./calendar-event.ts";
import { describeRecurrence, readLastDay } from "./describe-recurrence.ts";

afterEach(() => vi.unstubAllEnvs());

// Where BYSETPOS picks among several weekdays, or BYMONTHDAY or BYMONTH narrows them, the words
// name no days at all.
it.each([
  [{ FREQ: "DAILY" }, "Every day"],
  [{ FREQ: "WEEKLY", INTERVAL: "2", BYDAY: "MO,WE,FR" }, "Every 2 weeks on Monday, Wednesday and Friday"],
  [{ FREQ: "MONTHLY", BYDAY: "-1TU", COUNT: "5" }, "Every month on the last Tuesday, 5 times"],
  [{ FREQ: "MONTHLY", BYDAY: "TU", BYSETPOS: "2" }, "Every month on the second Tuesday"],
  [{ FREQ: "MONTHLY", BYDAY: "MO,TU,WE,TH,FR", BYSETPOS: "-1" }, "Every month"],
  [{ FREQ: "MONTHLY", BYDAY: "FR", BYMONTHDAY: "13", COUNT: "5" }, "Every month, 5 times"],
  [{ FREQ: "YEARLY", BYDAY: "TH", BYMONTH: "11", BYSETPOS: "4" }, "Every year"],
  [{ FREQ: "YEARLY", UNTIL: "20250301T230000Z" }, "Every year, until Mar 1, 2025"],
  [{ FREQ: "DAILY", COUNT: "1" }, ""],
  [{}, ""],
])("says %o in words", (rule, words) => {
  expect(describeRecurrence(rule)).toBe(words);
});

// 04:59:59 UTC is 23:59:59 on February 28 in New York, while a date without a time is taken as it
// stands.
it("a series ends on the day here on which its last moment is", () => {
  vi.stubEnv("TZ", "America/New_York");
  expect(readLastDay("20240229T045959Z")).toEqual(new Date(2024, 1, 28));
  expect(readLastDay("20240229")).toEqual(new Date(2024, 1, 29));
});

// Midnight UTC is still February 28 in Los Angeles, and 23:59:59 UTC is already March 1 in Tokyo,
// so `readRule` has to adapt UNTIL before `readLastDay` reads it.
it.each([
  ["America/Los_Angeles", "20240229T000000Z"],
  ["Asia/Tokyo", "20240229T235959Z"],
])("in %s, a series without a time zone ends on the day that its calendar writes", (here, until) => {
  vi.stubEnv("TZ", here);
  const { UNTIL } = readRule({ rrule: { FREQ: "DAILY", UNTIL: until } });
  expect(readLastDay(String(UNTIL))).toEqual(new Date(2024, 1, 29));
});
