/*
 * Checks which of two displays nearestDisplay picks, by shared area or else by distance.
 */
import { expect, it } from "vitest";
import { nearestDisplay } from "./displays.ts";

const LEFT = { id: "left", workArea: { x: 0, y: 0, width: 1000, height: 1000 } };
const RIGHT = { id: "right", workArea: { x: 1000, y: 500, width: 2000, height: 1000 } };

// In the second case LEFT shares 100 × 300 pixels and scores -30000, RIGHT shares 200 × 300 and
// scores -60000: the lowest score wins.
it.each([
  ["lies on one", { x: 100, y: 100, width: 300, height: 300 }, LEFT],
  ["lies mostly on the second", { x: 900, y: 600, width: 300, height: 300 }, RIGHT],
  ["covers both", { x: -500, y: -500, width: 5000, height: 5000 }, RIGHT],
  ["lay on a display that is gone", { x: -900, y: 0, width: 300, height: 300 }, LEFT],
  ["lies below and to the right", { x: 3100, y: 1600, width: 300, height: 300 }, RIGHT],
])("finds the display of a window that %s", (_, bounds, expected) => {
  expect(nearestDisplay(bounds, [LEFT, RIGHT])).toBe(expected);
});
