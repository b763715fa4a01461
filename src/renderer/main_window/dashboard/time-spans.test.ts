/*
 * Checks both ways of dividing time, the even spans up to now and the growing ones for looking
 * back, against a fixed present.
 */
import { describe, expect, it } from "vitest";
import { formatLongAgo } from "../formats/times.ts";
import { spansLookingBack, spansSince } from "./time-spans.ts";

/**
 * Months count from 0, so this is 31 August at noon. Its day doesn't exist in February, six months
 * back, which tests the shortening to a month's last day.
 */
const NOW = new Date(2026, 7, 31, 12);

describe("spansSince", () => {
  // August 2022 to August 2026 would be 49 months, more than 24, so quarters are used: 17 of them.
  // A first date in the future gives a negative count, which is raised to 12.
  it.each([
    ["this month", new Date(2026, 7, 3), 12, new Date(2025, 8), new Date(2025, 9)],
    ["months", new Date(2024, 8, 30), 24, new Date(2024, 8), new Date(2024, 9)],
    ["quarters", new Date(2022, 7, 1), 17, new Date(2022, 6), new Date(2022, 9)],
    ["years", new Date(2015, 3, 1), 12, new Date(2015, 0), new Date(2016, 0)],
    ["the last years", new Date(1985, 3, 1), 24, new Date(2003, 0), new Date(2004, 0)],
    ["a time to come", new Date(2031, 3, 1), 12, new Date(2025, 8), new Date(2025, 9)],
  ])("divides %s", (_, first, count, start, end) => {
    const spans = spansSince(first, NOW);
    expect(spans).toHaveLength(count);
    expect(spans[0]).toEqual({ start, end });
    // The start belongs to a span and the end doesn't, so the present must lie before the end of
    // the last one.
    expect(spans.at(-1)!.start <= NOW && spans.at(-1)!.end > NOW).toBe(true);
  });
});

it("looks back without gaps until the first entry", () => {
  const first = new Date(2024, 2, 10);
  const spans = spansLookingBack(first, NOW);
  // An end is the midnight after the day it stands for; one millisecond less falls on that day.
  expect(spans.map(({ end }) => formatLongAgo(end.getTime() - 1, NOW))).toEqual([
    "1 month ago",
    "3 months ago",
    "6 months ago",
    "1 year ago",
    "2 years ago",
  ]);
  // The last span is left out because none follows it to compare with.
  for (const [index, { start }] of spans.slice(0, -1).entries()) expect(start).toEqual(spans[index + 1]!.end);
});
