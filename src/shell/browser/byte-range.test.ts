/*
 * Checks how a `Range` header becomes inclusive byte positions, first for a file of 100 bytes,
 * then for one far larger than a single piece.
 */
import { expect, it } from "vitest";
import { parseByteRange } from "./byte-range.ts";

it.each([
  ["bytes=0-", { start: 0, end: 99 }],
  ["bytes=10-19", { start: 10, end: 19 }],
  ["bytes=90-500", { start: 90, end: 99 }],
  ["bytes=-10", { start: 90, end: 99 }],
  ["bytes=-500", { start: 0, end: 99 }],
  ["bytes=100-", "unsatisfiable"],
  ["bytes=-0", "unsatisfiable"],
  ["bytes=20-10", undefined],
  ["bytes=0-1,5-6", undefined],
  ["lines=0-1", undefined],
  [undefined, undefined],
])("%j of 100 bytes", (header, expected) => {
  expect(parseByteRange(header, 100)).toEqual(expected);
});

it("A player that asks for all that follows gets a piece", () => {
  // A piece has 2 ** 20 bytes and its end is inclusive: 5 + 1048576 − 1 = 2 ** 20 + 4.
  expect(parseByteRange("bytes=5-", 10 ** 9)).toEqual({ start: 5, end: 2 ** 20 + 4 });
  expect(parseByteRange("bytes=5-99999999", 10 ** 9)).toEqual({ start: 5, end: 99999999 });
});
