import { expect, it } from "vitest";
import { titleOf } from "./shorten-content.ts";

it.each([
  ["\n## Rent 500[^1]\nmore", "Rent 500"],
  ["- [x] Pay the rent", "Pay the rent"],
  ["> [!WARNING] The tax form", "The tax form"],
  ["> [!note]\n> Ring first", "Ring first"],
  ["See [your ticket](https://example.org/a) and [1]", "See your ticket and [1]"],
  ["[^1]: The note", "The note"],
  ["---\n+49 30 123", "+49 30 123"],
  ["> ---", ""],
  ["* **Total:** 12 and *not* 2*3*4 or *.md, *.ts", "Total: 12 and not 2*3*4 or *.md, *.ts"],
  ["```js\ncode()\n```", "code()"],
  ["<antThinking>A short one.</antThinking>The sea", "The sea"],
])("names %j by its first words", (content, title) => {
  expect(titleOf(content)).toBe(title);
});
