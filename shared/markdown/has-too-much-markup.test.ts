import { expect, it } from "vitest";
import { hasTooMuchMarkup } from "./has-too-much-markup.ts";

it.each([
  ["a paragraph", "*a* [b] ".repeat(3000), true],
  ["a paragraph of many lines", "*a* [b]\n".repeat(3000), true],
  ["many paragraphs", "*a* [b]\n\n".repeat(3000), false],
  ["a list", "- *a* [b]\n".repeat(3000), false],
  ["a numbered list in a quote", "> 1. *a* [b]\n".repeat(3000), false],
  ["a table", "| *a* | [b] |\n".repeat(3000), false],
  ["code", `\`\`\`\n${"*a* [b]\n".repeat(3000)}\`\`\``, false],
])("%s has too much markup or not", (_, text, expected) => {
  expect(hasTooMuchMarkup(text)).toBe(expected);
});
