/*
 * Checks the places of rows under headings, and the way back from a place to its row.
 */
import { expect, it } from "vitest";
import { RowLayout } from "./row-layout.ts";

it("headings push down their rows and what follows", () => {
  const layout = new RowLayout(6, 10, [0, 3], 5);
  // Row 3 begins at 3 * 10 + 5 = 35: only the heading of row 0 lies above it, as its own belongs
  // to it.
  expect([0, 1, 3, 4, 6].map((index) => layout.topOf(index))).toEqual([0, 15, 35, 50, 70]);
  expect([0, 14, 15, 34, 35, 49, 50, 999].map((top) => layout.indexAt(top))).toEqual([
    0, 0, 1, 2, 3, 3, 4, 5,
  ]);
});
