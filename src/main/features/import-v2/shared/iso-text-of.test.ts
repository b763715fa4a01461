/*
 * Compares isoTextOf with Date for fractions, times before 1970 and both ends of Date's range.
 */
import { expect, it } from "vitest";
import { isoTextOf } from "./iso-text-of.ts";

it.each([0, -1, -0.5, 1_614_229_626_805.9, 951_782_399_999, -62_200_000_000_001, 8.64e15, -8.64e15])(
  "writes %d as a date does",
  (time) => {
    expect(isoTextOf(time)).toBe(new Date(time).toISOString());
  },
);
