/*
 * Checks how typed text and address parameters become a search, above all where days begin and
 * end.
 */
import { expect, it } from "vitest";
import { readSearch } from "./search-route.ts";

it("reads whole days, from either side or both", () => {
  // The last millisecond of the final day. "x" and "soon" can't be read, so they are dropped
  // without failing the rest.
  const end = new Date(2024, 2, 31, 23, 59, 59, 999).getTime();
  expect(readSearch(" sea ", { source: "3,x,7", to: "2024-03-31", from: "soon", sort: "newest" })).toEqual({
    text: "sea",
    datastoreIds: [3, 7],
    isNewestFirst: true,
    time: { start: expect.any(Number), end },
  });
  const { start } = readSearch("", { to: "1950-01-01" }).time!;
  expect(new Date(start).getTime()).toBeLessThan(new Date(1900, 0).getTime());
  expect(readSearch("", { from: "2024-03-31" }).time?.start).toBe(new Date(2024, 2, 31).getTime());
  expect(readSearch("", {})).not.toHaveProperty("time");
});
