/*
 * Runs texts of many shapes through hasTooMuchMarkup, mostly in pairs that differ in how the marks
 * are spread, since several limits start anew with each paragraph while others add up over the
 * whole text.
 */
import { expect, it } from "vitest";
import { hasTooMuchMarkup } from "./has-too-much-markup.ts";

// "*a* [b] " has four marks, so 3000 of them in one paragraph make 12,000, above the limit of
// 10,000; split by blank lines, each paragraph has four. The 200,000 list items fail by their
// estimated memory instead: about 12 kilobytes each, 2.4 million in all, against 1.5 million
// allowed.
it.each([
  ["a paragraph", "*a* [b] ".repeat(3000), true],
  ["a paragraph of many lines", "*a* [b]\n".repeat(3000), true],
  ["many paragraphs", "*a* [b]\n\n".repeat(3000), false],
  ["a list", "- *a* [b]\n".repeat(3000), false],
  ["a numbered list in a quote", "> 1. *a* [b]\n".repeat(3000), false],
  ["a table", "| *a* | [b] |\n".repeat(3000), false],
  ["a quote of a quote, 300 times", ">".repeat(300), true],
  ["a long quote of a quote, 250 times", `${">".repeat(250)} a\n`.repeat(1000), true],
  ["a thread of mails", `${">".repeat(10)} a\n`.repeat(10_000), false],
  [
    "a list that goes ever deeper",
    Array.from({ length: 300 }, (_, i) => `${"\t".repeat(i)}- a`).join("\n"),
    true,
  ],
  ["a list that is as deep again and again", "- a\n  - b\n    1. c\n".repeat(1000), false],
  ["a list of a year's seconds", "- a\n".repeat(200_000), true],
  ["a log whose entries are underlined", "a\n---\nb\n\n".repeat(6000), true],
  ["a book", `${"a ".repeat(50)}\n\n`.repeat(19_000), false],
  ["a quote of a quote, behind lines of an old Mac", `a\r${">".repeat(300)}`, true],
  ["a paragraph behind code that shows code", `\`\`\`\n\`\`\`js\n\`\`\`\n\n${"*a ".repeat(11_000)}`, true],
  ["a paragraph of comments without an end", "a<!--".repeat(10_000), true],
  ["lines of instructions without an end", "a <?b\n".repeat(10_000), true],
  ["a paragraph of declarations without an end", "a<!A".repeat(10_000), true],
  ["a paragraph of many comments", "a <!-- b -->\n".repeat(10_000), false],
  ["code", `\`\`\`\n${"*a* [b]\n".repeat(3000)}\`\`\``, false],
])("%s has too much markup or not", (_, text, expected) => {
  expect(hasTooMuchMarkup(text)).toBe(expected);
});
