import { expect, it } from "vitest";
import { describeQuery, readComponent } from "./read-component.ts";

it.each([
  ["{{[[TODO]]}}", "todo", ""],
  ["{{[[video]]: https://a.example/b:c}}", "video", "https://a.example/b:c"],
  ["{{embed: ((abcdefghi))}}", "embed", "((abcdefghi))"],
  ["{{word-count}}", "word-count", ""],
])("reads %s", (source, type, value) => {
  expect(readComponent(source)).toEqual({ type, value });
});

it.each([
  ["{and: [[a]] {or: [[b]] [[c d]]} {not: [[e]]}}", "a and (b or c d) and not e"],
  ["{between: [[May 1st, 2021]] [[May 3rd, 2021]]}", "May 1st, 2021 to May 3rd, 2021"],
  ["{and: [[a]]", "a"],
  ["rye", "rye"],
])("says what %s looks for", (query, description) => {
  expect(describeQuery(query)).toBe(description);
});
