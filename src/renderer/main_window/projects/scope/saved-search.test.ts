import { expect, it } from "vitest";
import { toSavedSearch } from "./saved-search.ts";

it.each([
  ["  harbour ", '(("harbour"))'],
  ['old "stone bridge', '(("old") AND ("stone bridge"))'],
  ["harbour OR port NOT sherry", '(("harbour")) OR ((("port")) NOT (("sherry")))'],
  ["don't go", `(("don't" OR "don’t"))`],
  ["OR harbour AND", '(("harbour"))'],
  ["to be", undefined],
  ["NOT rain", undefined],
  ['" "', undefined],
])("looks for what mentions %s", (typed, expression) => {
  expect(toSavedSearch(typed)?.targetId).toBe(expression);
});
