/*
 * Pins down the wording of counts, times and durations, mostly at the edges where one unit gives
 * way to the next. The formatters take the locale of the runtime, so the expected texts hold for
 * English.
 */
import { expect, it } from "vitest";
import { countOf } from "./numbers.ts";
import { formatAgo, formatDuration, formatLongAgo } from "./times.ts";

it("counts read like text", () => {
  expect([countOf(1, "block"), countOf(0, "block"), countOf(2, "reply", "replies")]).toEqual([
    "1 block",
    "0 blocks",
    "2 replies",
  ]);
});

it("times are told from where the reader stands", () => {
  const now = new Date(2026, 5, 15, 12).getTime();
  const told = [0, 5 * 60e3, 3 * 3600e3, 24 * 3600e3].map((ago) => formatAgo(now - ago, now));
  expect(told).toEqual(["just now", "5 minutes ago", "3 hours ago", "yesterday"]);
  expect(formatAgo(new Date(2020, 1, 3), now)).toContain("2020");
});

// 59 minutes and 40 seconds are cut to 59, not rounded up. From a day on, midnights count: 23:00
// on the 28th is 37 hours back, yet two days.
it.each([
  [new Date(2026, 11, 30, 11, 0, 20), "59 minutes ago"],
  [new Date(2026, 11, 29, 12, 10), "23 hours ago"],
  [new Date(2026, 11, 28, 23), "2 days ago"],
  [new Date(2026, 11, 28, 1), "2 days ago"],
])("what was at %s is told as “%s”", (time, text) => {
  expect(formatAgo(time, new Date(2026, 11, 30, 12).getTime())).toBe(text);
});

// From 31 January to 30 December the eleventh month isn't full, so it is 10.
it.each([
  [new Date(2026, 10, 1), "1 month ago"],
  [new Date(2026, 0, 31), "10 months ago"],
  [new Date(2025, 11, 30), "1 year ago"],
  [new Date(2024, 2, 15), "2 years ago"],
])("long after %s, it is told as “%s”", (time, text) => {
  expect(formatLongAgo(time, new Date(2026, 11, 30, 12))).toBe(text);
});

it.each([
  [400, "under a second"],
  [89_000, "89 s"],
  [59.4 * 60_000, "59 min"],
  [125 * 60_000, "2 h 5 min"],
])("%d ms last %s", (durationMs, text) => expect(formatDuration(durationMs)).toBe(text));
