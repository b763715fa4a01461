import { expect, it } from "vitest";
import { inferSourceType } from "./infer-source-type.ts";

it.each([
  ["Tweets From Ann", "", "tweet"],
  ["A research podcast", "", "podcast"],
  ["Notes.PDF", "", "document"],
  ["On bread", "The UNIVERSITY of Rye", "research-paper"],
  ["On bread", "Ann", "article"],
])("takes “%s” by “%s” for a %s", (title, author, type) => {
  expect(inferSourceType(title, author)).toBe(type);
});
