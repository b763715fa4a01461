/*
 * Checks, in a zone on either side of Greenwich, that a UTC midnight becomes the local one.
 */
import { afterEach, expect, it, vi } from "vitest";
import { toLocalDay } from "./to-local-day.ts";

afterEach(() => vi.unstubAllEnvs());

it.each(["America/New_York", "Asia/Tokyo"])("a day is the same day in %s", (zone) => {
  vi.stubEnv("TZ", zone);
  expect(new Date(toLocalDay(Date.UTC(2024, 2, 1))).toString()).toContain("Mar 01 2024 00:00:00");
  // One second past midnight is no mere day, so it stays.
  expect(toLocalDay(Date.UTC(2024, 2, 1, 0, 0, 1))).toBe(Date.UTC(2024, 2, 1, 0, 0, 1));
  expect(toLocalDay(0)).toBe(0);
});
