/*
 * Checks which spellings count as naming a page, including longer tags and capitals that must not.
 */
import { expect, it } from "vitest";
import { refersTo } from "./refers-to.ts";

it.each([
  ["See [[rye]].", true],
  ["#[[rye]]", true],
  ["rye:: good", true],
  ["#rye-bread and #rye", true],
  ["#rye-bread, #ryeö and rye:", false],
  ["[[Rye]]", false],
])("%s refers to the page “rye”: %s", (content, refers) => {
  expect(refersTo(content, "rye")).toBe(refers);
});
