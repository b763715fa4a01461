/*
 * Checks how typed text is turned into a query, and what the field can tell from text that is
 * still being typed.
 */
import { expect, it } from "vitest";
import { toQuery } from "../../../../shared/search/query-text.ts";
import { hasFindableWord, mayGoOn } from "./search-text.ts";

// Lower-case "not" gets quotes and so counts as a word, while upper-case NOT stays an operator.
// Outer spaces are trimmed on both sides before comparing.
it.each([
  ["do not disturb", 'do "not" disturb'],
  ["cats NOT dogs or birds", "cats NOT dogs or birds"],
  ['"do not" cats', '"do not" cats'],
  ['cats "old so', 'cats "old so"'],
  ['cats "', "cats "],
  ['"the old " cats', '"the old " cats'],
  ['a 12" pipe', 'a 12" pipe'],
  ["sorted() function", '"sorted()" function'],
  ["is sort() like sorted()?", 'is "sort()" like "sorted()"'],
  ["f(x) AND file(s)", '"f(x)" AND "file(s)"'],
  ["this, not (that) of f(x)", "this, not (that) of f(x)"],
])("asks for %s as %s", (typed, query) => expect(toQuery(typed).trim()).toBe(query.trim()));

it("knows when there is something to search for, and when it may not be all", () => {
  expect(["AI NOT", "日", "🥖", ' "', "NOT"].map(hasFindableWord)).toEqual([true, true, true, false, false]);
  // "old ha" ends in two letters and may go on; "AI " ends in a space, so its last word is empty.
  expect(["h", "old ha", "old har", "AI ", "天气", '"a b"'].map(mayGoOn)).toEqual([
    true,
    true,
    false,
    false,
    false,
    false,
  ]);
});
