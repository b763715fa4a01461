/*
 * Checks what `keepLinesApart` puts between lines of Markdown, and what it leaves as it was.
 */
import { expect, it } from "vitest";
import { keepLinesApart } from "./keep-lines-apart.ts";

// Below a number, indentation grows to where the item's text begins: `1. ` takes three columns, so
// `2.` moves from two spaces to three, its own text begins at six, and `- x` moves there from
// four. Below `10. ` it is four.
it.each([
  ["lines of text", "one\ntwo  \nthree\n\nfour", "one  \ntwo  \nthree\n\nfour"],
  ["a text and a rule", "one\n---\ntwo", "one\n\n---\ntwo"],
  ["a text and a dash", "one\n-\n- two", "one\n\n-\n- two"],
  ["a text and an underline", "one\n===\ntwo", "one\n\n===  \ntwo"],
  ["a list and a text", "- one\n- two\nthree\n2. four", "- one\n- two\n\nthree\n\n2. four"],
  ["what lies in an item", "- one\n  more\n- two", "- one  \n  more\n- two"],
  [
    "what lies below a number",
    "1. one\n  2. two\n    - x\n10. y\n  - z",
    "1. one\n\n   2. two\n      - x\n10. y\n    - z",
  ],
  ["code in an item", "1. one\n  ```\n    x\n  ```", "1. one\n   ```\n     x\n   ```"],
  ["a quotation and a text", "> one\n> two\nthree", "> one  \n> two\n\nthree"],
  ["a callout", "> [!note] Title\n> one", "> [!note] Title\n> one"],
  ["a table and a text", "one\n| a |\n| - |\n| b |\ntwo", "one\n\n| a |\n| - |\n| b |\n\ntwo"],
])("keeps %s apart", (_, written, expected) => {
  expect(keepLinesApart(written)).toBe(expected);
});

it("leaves code and headings alone", () => {
  // The `---` within the fence would count as a rule elsewhere.
  const text = "# Beds\nSoil\n```js\nlet a;\n\n---\nlet b;\n```\nend";
  expect(keepLinesApart(text)).toBe(text);
});
