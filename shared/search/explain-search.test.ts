/*
 * Checks that a change with a known reason gives one sentence naming it, while other changes, or
 * none, give an empty list.
 */
import { expect, it } from "vitest";
import { explainSearch } from "./explain-search.ts";

it("tells where the search differs from what was typed", () => {
  expect(explainSearch("(sea OR lake)", ["operators-unsupported:grouping"])).toEqual([
    "Searched for “(sea OR lake)” word for word, because words can’t be grouped by brackets.",
  ]);
  expect(explainSearch("an AI – ethics!", ["query-normalized:token-sanitized"])).toEqual([]);
  expect(explainSearch("harbour", [])).toEqual([]);
});
