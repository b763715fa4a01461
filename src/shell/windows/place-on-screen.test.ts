/*
 * Checks placeOnScreen against two screens side by side that differ in size and top edge; each row
 * gives the options and the bounds they must lead to.
 */
import { expect, it } from "vitest";
import { placeOnScreen } from "./place-on-screen.ts";

/**
 * The work area starts at y 20, so a centred window of height 200 sits at 20 + (980 - 200) / 2 =
 * 410.
 */
const LEFT = { id: "left", workArea: { x: 0, y: 20, width: 1600, height: 980 } };
const RIGHT = { id: "right", workArea: { x: 1600, y: 0, width: 1920, height: 1080 } };

it.each([
  [
    "centred when no place is given",
    { width: 400, height: 200 },
    { x: 600, y: 410, width: 400, height: 200 },
  ],
  ["where it was", { x: 1700, y: 5, width: 900, height: 700 }, { x: 1700, y: 5, width: 900, height: 700 }],
  [
    "whole on the screen that shows most of it",
    { x: 1500, y: 900, width: 500, height: 400 },
    { x: 1600, y: 680, width: 500, height: 400 },
  ],
  [
    "on the nearest screen when its own is gone",
    { x: 5000, y: 50, width: 400, height: 300 },
    { x: 3120, y: 50, width: 400, height: 300 },
  ],
  [
    "no larger than the screen",
    { x: 10, y: 10, width: 9000, height: 9000 },
    { x: 1600, y: 0, width: 1920, height: 1080 },
  ],
])("a window opens %s", (_, options, place) => {
  expect(placeOnScreen(options, [LEFT, RIGHT])).toEqual(place);
});
