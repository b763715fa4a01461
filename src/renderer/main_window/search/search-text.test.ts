import { expect, it } from "vitest";
import { hasFindableWord, listIgnoredWords, toAnyWordQuery, toQuery } from "./search-text.ts";

it.each([
  ["do not disturb", 'do "not" disturb'],
  ["cats NOT dogs or birds", "cats NOT dogs or birds"],
  ['"do not" cats', '"do not" cats'],
  ['cats "old so', 'cats "old so"'],
  ['cats "', "cats "],
  ['a 12" pipe', 'a 12" pipe'],
])("asks for %s as %s", (typed, query) => expect(toQuery(typed).trim()).toBe(query.trim()));

it("passes over words that the index can't find", () => {
  expect(listIgnoredWords('AI or "a b" ethics, NOT 日本')).toEqual(["AI", "or", "日本"]);
  expect([hasFindableWord("AI NOT"), hasFindableWord("AI ethics")]).toEqual([false, true]);
});

it.each([
  ["how to stop the sourdough from colapsing", '"sourdough" OR "colapsing"'],
  ["cats, dogs cats", '"cats" OR "dogs"'],
  ["sourdough", null],
  ['cats "dogs"', null],
  ["cats NOT dogs", null],
])("asks for texts with some words of %s by %s", (typed, query) => expect(toAnyWordQuery(typed)).toBe(query));
