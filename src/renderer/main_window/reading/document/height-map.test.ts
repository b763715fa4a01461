/*
 * Checks that HeightMap sums and searches correctly after a height has changed, and on an empty
 * list.
 */
import { expect, it } from "vitest";
import { HeightMap } from "./height-map.ts";

it("finds places by their height, also after heights have changed", () => {
  const heights = new HeightMap(Float64Array.of(10, 0, 20, 0, 0, 5, 30));
  heights.set(2, 40);
  // Index 7 is one past the last, so it gives the total, 85.
  expect([0, 1, 3, 6, 7].map((index) => heights.topOf(index))).toEqual([0, 10, 50, 55, 85]);
  // What has no height is never seen.
  expect([-5, 0, 9, 10, 49, 50, 55, 1000].map((top) => heights.indexAt(top))).toEqual([
    0, 0, 0, 2, 2, 5, 6, 6,
  ]);
  expect(new HeightMap(new Float64Array()).indexAt(3)).toBe(0);
});
