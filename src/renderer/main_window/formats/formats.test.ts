import { expect, it } from "vitest";
import { countOf, formatBytes } from "./numbers.ts";
import { formatAgo, formatDuration } from "./times.ts";

it("counts and sizes read like text", () => {
  expect([countOf(1, "block"), countOf(0, "block"), countOf(2, "reply", "replies")]).toEqual([
    "1 block",
    "0 blocks",
    "2 replies",
  ]);
  expect([0, 999, 4_200_000].map(formatBytes)).toEqual(["0 bytes", "999 bytes", "4.2 MB"]);
});

it("times are told from where the reader stands", () => {
  const now = new Date(2026, 5, 15, 12).getTime();
  const told = [0, 5 * 60e3, 3 * 3600e3, 24 * 3600e3].map((ago) => formatAgo(now - ago, now));
  expect(told).toEqual(["just now", "5 minutes ago", "3 hours ago", "yesterday"]);
  expect(formatAgo(new Date(2020, 1, 3), now)).toContain("2020");
});

it.each([
  [400, "under a second"],
  [89_000, "89 s"],
  [59.4 * 60_000, "59 min"],
  [125 * 60_000, "2 h 5 min"],
])("%d ms last %s", (durationMs, text) => expect(formatDuration(durationMs)).toBe(text));
