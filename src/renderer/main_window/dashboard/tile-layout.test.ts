/*
 * Checks how tiles give way when one is moved or resized, and what is kept of a stored
 * arrangement. Places are compared in a short written form, "x,y w×h".
 */
import { describe, expect, it } from "vitest";
import { moveTile, restorePlaces, type TileMove } from "./tile-layout.ts";

/**
 * Already packed and without a free cell: what moves or grows here has to displace another tile or
 * stay.
 */
const STANDARD = [
  { i: "top", x: 0, y: 0, w: 6, h: 2 },
  { i: "left", x: 0, y: 2, w: 4, h: 5 },
  { i: "right", x: 4, y: 2, w: 2, h: 5 },
];
/**
 * "right" already has this width, so making it narrower changes nothing.
 */
const SMALLEST = { minW: 2, minH: 2 };

const written = (places: typeof STANDARD) =>
  Object.fromEntries(places.map(({ i, x, y, w, h }) => [i, `${x},${y} ${w}×${h}`]));

describe("moveTile", () => {
  // In the first case "top" lies above "right" at row 0, so "right" gets row -0.5 and is packed
  // first. "top" needs all columns and falls to row 5, and "left" then rises to row 0 beside
  // "right".
  it.each<[string, TileMove, object]>([
    ["right", "up", { right: "4,0 2×5", left: "0,0 4×5", top: "0,5 6×2" }],
    ["top", "down", { left: "0,0 4×5", right: "4,0 2×5", top: "0,5 6×2" }],
    ["left", "right", { left: "1,2 4×5", right: "4,7 2×5" }],
    ["right", "right", { right: "4,2 2×5" }],
    ["right", "wider", { right: "3,2 3×5", left: "0,7 4×5" }],
    ["top", "wider", { top: "0,0 6×2" }],
    ["right", "narrower", { right: "4,2 2×5" }],
    ["top", "taller", { top: "0,0 6×3", left: "0,3 4×5", right: "4,3 2×5" }],
  ])("moves %s %s", (tile, move, expected) => {
    // Tiles that a case doesn't name aren't checked.
    expect(written(moveTile(STANDARD, tile, move, SMALLEST))).toMatchObject(expected);
  });
});

it("restores what fits of a stored arrangement", () => {
  // Only "left" survives: "gone" isn't in the standard, "right" would end at column 7 of 6, and
  // null is no place. "left" ends at row 3, so the others start 3 rows lower than in the standard.
  const stored = [
    { i: "left", x: 2, y: 0, w: 4, h: 3 },
    { i: "gone", x: 0, y: 0, w: 6, h: 9 },
    { i: "right", x: 5, y: 0, w: 2, h: 3 },
    null,
  ];
  expect(written(restorePlaces(stored, STANDARD))).toEqual({
    left: "2,0 4×3",
    top: "0,3 6×2",
    right: "4,5 2×5",
  });
  expect(restorePlaces("damaged", STANDARD)).toEqual(STANDARD);
});
