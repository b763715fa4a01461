/*
 * Pins down how the source of a component splits into type and value, and how a query is put into
 * words or into a search.
 */
import { expect, it } from "vitest";
import { describeQuery, readComponent, toSearch } from "./read-component.ts";

it.each([
  ["{{[[TODO]]}}", "todo", ""],
  ["{{[[video]]: https://a.example/b:c}}", "video", "https://a.example/b:c"],
  ["{{embed: ((abcdefghi))}}", "embed", "((abcdefghi))"],
  ["{{word-count}}", "word-count", ""],
])("reads %s", (source, type, value) => {
  expect(readComponent(source)).toEqual({ type, value });
});

// A group without its closing brace is closed at the end, and a text without any parts is returned
// as it is.
it.each([
  ["{and: [[a]] {or: [[b]] [[c d]]} {not: [[e]]}}", "a and (b or c d) and not e"],
  ["{between: [[May 1st, 2021]] [[May 3rd, 2021]]}", "May 1st, 2021 to May 3rd, 2021"],
  ["{and: [[a]]", "a"],
  ["rye", "rye"],
])("says what %s looks for", (query, description) => {
  expect(describeQuery(query)).toBe(description);
});

// The colon in "a: b" stands in brackets and is no operator.
it("searches for what names all pages of a query", () => {
  expect(toSearch("{and: [[a: b]] [[c d]]}")).toBe('"a: b" "c d"');
  expect(toSearch("{and: [[a]] {not: [[b]]}}")).toBeUndefined();
});
