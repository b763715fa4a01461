import { expect, it } from "vitest";
import { mergeWithRrf } from "./merge-with-rrf.ts";

const list = (...ids: string[]) => ids.map((id, index) => ({ id, rank: index + 1, originalScore: -index }));

it("puts first what both lists hold, then the better places, then what was found by word", () => {
  const merged = mergeWithRrf(list("a", "b", "c"), list("x", "b"), { k: 10 });
  expect(merged.map(({ id, matchSource }) => [id, matchSource])).toEqual([
    ["b", "both"],
    ["a", "fts"],
    ["x", "vector"],
    ["c", "fts"],
  ]);
  expect(merged[0]).toMatchObject({ rrfScore: 2 / 12, ftsRank: 2, vectorRank: 2, ftsScore: -1 });
  expect(merged[1]).toMatchObject({ vectorRank: null, vectorScore: null });
});

it("weighs the lists, and keeps the best", () => {
  const merged = mergeWithRrf(list("a", "b"), list("x", "y"), { ftsWeight: 0, limit: 3 });
  expect(merged.map(({ id, rrfScore }) => [id, rrfScore > 0])).toEqual([
    ["x", true],
    ["y", true],
    ["a", false],
  ]);
  expect(mergeWithRrf([], [])).toEqual([]);
});

it("takes a source that was imported twice for one", () => {
  const [found, ...others] = mergeWithRrf(list("a", "a"), [], { k: 10 });
  expect(found).toMatchObject({ rrfScore: 1 / 11 + 1 / 12, ftsRank: 2, matchSource: "fts" });
  expect(others).toEqual([]);
});
