/*
 * Compares the joined pieces with `JSON.stringify`, using 250 elements so that the list is cut
 * into groups of 100, 100 and 50.
 */
import { expect, it } from "vitest";
import { stringifyInPieces } from "./stringify-in-pieces.ts";

it("writes long lists as JSON does", () => {
  const files = Array.from({ length: 250 }, (_, index) => ({
    name: `"${index}"\n`,
    notes: [index],
    size: 0,
  }));
  const value = {
    title: "é",
    none: undefined,
    empty: {},
    list: [],
    inner: { files, count: null },
    last: true,
  };
  expect([...stringifyInPieces(value)].join("")).toBe(JSON.stringify(value, null, 2));
});
