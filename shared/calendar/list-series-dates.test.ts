/*
 * Checks the dates that a series yields: first only the next one from a fixed day on, then all
 * within a range, where the reader and the calendar are in different time zones.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import { listSeriesDates } from "./list-series-dates.ts";

const day = (text: string) => new Date(`${text}T00:00`);
/**
 * Midnight, and the search includes its first moment, so a date on this very day counts as the
 * next one.
 */
const TODAY = day("2024-05-15").getTime();

// COUNT includes the first date: 14 days from May 1 end on May 14, and the eighth month with a
// 31st, from May 2023 on, is May 2024.
it.each([
  ["a birthday", "1970-06-02", { FREQ: "YEARLY" }, "2024-06-02"],
  ["a birthday that was yesterday", "1970-05-14", { FREQ: "YEARLY" }, "2025-05-14"],
  ["one on a leap day", "2000-02-29", { FREQ: "YEARLY" }, "2028-02-29"],
  ["every other Wednesday", "2024-05-01", { FREQ: "WEEKLY", INTERVAL: "2" }, "2024-05-15"],
  ["the 31st of a month", "2023-01-31", { FREQ: "MONTHLY" }, "2024-05-31"],
  ["Mother’s Day", "2023-05-14", { FREQ: "YEARLY", BYMONTH: "5", BYDAY: "2SU" }, "2025-05-11"],
  ["a series that has yet to begin", "2024-07-01", { FREQ: "DAILY" }, "2024-07-01"],
  ["the last of seven long months", "2023-05-31", { FREQ: "MONTHLY", COUNT: "8" }, "2024-05-31"],
  ["one that has come as often as it should", "2024-05-01", { FREQ: "DAILY", COUNT: "14" }, undefined],
  ["one that has ended", "2020-01-01", { FREQ: "WEEKLY", UNTIL: "20240514T220000Z" }, undefined],
  ["one whose first date doesn’t fit its rule", "2024-05-01", { FREQ: "WEEKLY", BYDAY: "FR" }, "2024-05-15"],
])("finds when %s comes next", (_, start, rule, next) => {
  const series = { start: day(start), timeZone: undefined, rule };
  expect(listSeriesDates(series, TODAY).next().value).toEqual(next && day(next));
});

describe("for a reader in Los Angeles", () => {
  afterEach(() => vi.unstubAllEnvs());

  it("has the days of a calendar in Berlin, whose clocks change on other days", () => {
    vi.stubEnv("TZ", "America/Los_Angeles");
    // 08:30 on Wednesday in Berlin, but 23:30 on Tuesday in Los Angeles, so weekdays taken from
    // the reader's clock would be wrong.
    const start = new Date("2024-03-06T07:30:00Z");
    const rule = { FREQ: "WEEKLY", BYDAY: "WE,SA" };
    const dates = listSeriesDates(
      { start, timeZone: "Europe/Berlin", rule },
      Date.parse("2024-03-08"),
      Date.parse("2024-04-05"),
    );
    const times = Array.from(dates, (date) =>
      date.toISOString().slice("2024-".length, "2024-03-06T07".length),
    );
    // Los Angeles changes its clocks on March 10, which must not move these hours. Berlin does on
    // March 31, so 08:30 there is 06:30 UTC by April 3.
    expect(times.join(" ")).toBe("03-09T07 03-13T07 03-16T07 03-20T07 03-23T07 03-27T07 03-30T07 04-03T06");
  });
});
