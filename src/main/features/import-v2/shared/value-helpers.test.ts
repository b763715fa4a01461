import { expect, it } from "vitest";
import { computeDistributionStats } from "./distribution-stats.ts";
import { toISOString } from "./to-iso-string.ts";

it.each([
  [[], { min: 0, max: 0, median: 0, avg: 0, p90: 0, p99: 0 }],
  [[4, 1, 3, 2], { min: 1, max: 4, median: 3, avg: 2.5, p90: 4, p99: 4 }],
  [[10, 9, 1], { min: 1, max: 10, median: 9, avg: 6.67, p90: 10, p99: 10 }],
])("sums up %j", (values, stats) => {
  expect(computeDistributionStats(values)).toEqual(stats);
});

it.each([
  ["2024-05-01T14:00:00+02:00", "2024-05-01T12:00:00.000Z"],
  [1714564800, "2024-05-01T12:00:00.000Z"],
  [1714564800000, "2024-05-01T12:00:00.000Z"],
  [new Date(0), "1970-01-01T00:00:00.000Z"],
  [0, null],
  ["", null],
  ["soon", null],
  [new Date(Number.NaN), null],
  [1e300, null],
])("reads the time %j as %s", (value, text) => {
  expect(toISOString(value)).toBe(text);
});
