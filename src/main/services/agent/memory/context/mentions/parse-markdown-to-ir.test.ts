/*
 * Checks which parts of an answer become mentions and that all the rest stays exactly as written.
 */
import { expect, it } from "vitest";
import { countUnvalidatedMentions, parseMarkdownToIR } from "./parse-markdown-to-ir.ts";

/** Mentions as "id:title", texts as they are. */
const partsOf = (text: string) =>
  parseMarkdownToIR(text).nodes.map((node) =>
    node.kind === "text" ? node.content : { [node.id]: node.snapshot.title },
  );

// Ids keep their leading zeros, as in "007", but "00" is zero as a number and stays text. Tokens
// in code or headings stay text too, while a link in a heading counts. The rows with an entity and
// a byte order mark make sure that positions refer to the text as written.
it.each<[string, unknown[]]>([
  ["Nothing *here*", ["Nothing *here*"]],
  ["", []],
  ["See [the **old** `plan`](kestrune://block/42).", ["See ", { 42: "the old plan" }, "."]],
  ["{{block:1}}{{block:007}}", [{ 1: undefined }, { "007": undefined }]],
  ["[](kestrune://block/42) and {{block:00}}", [{ 42: undefined }, " and {{block:00}}"]],
  [
    "[a](kestrune://block/42/x) [b](kestrune://block/4#c)",
    ["[a](kestrune://block/42/x) [b](kestrune://block/4#c)"],
  ],
  ["# {{block:1}} [a](kestrune://block/2)", ["# {{block:1}} ", { 2: "a" }]],
  ["`{{block:1}}`\n\n    {{block:2}}", ["`{{block:1}}`\n\n    {{block:2}}"]],
  ["A &amp; \\* b {{block:3}} c", ["A &amp; \\* b ", { 3: undefined }, " c"]],
  ["\uFEFF[a](kestrune://block/4) b", ["\uFEFF", { 4: "a" }, " b"]],
  ["[a {{block:3}}](https://example.org)", ["[a ", { 3: undefined }, "](https://example.org)"]],
])("finds the blocks that %j points at", (text, parts) => {
  expect(partsOf(text)).toEqual(parts);
});

it("tells mentions of what the model has read from others", () => {
  const text = "{{block:1}} {{block:01}} [x](kestrune://block/2)";
  expect(countUnvalidatedMentions(parseMarkdownToIR(text))).toBe(0);
  // Ids are compared as text, so "01" doesn't match the "1" that was read, and neither does "2".
  expect(countUnvalidatedMentions(parseMarkdownToIR(text, new Set(["1"])))).toBe(2);
});

it("leaves a text whole that nobody can parse", () => {
  // The token at the end makes the text one that may mention a block, so it isn't passed over for
  // lack of mentions.
  const text = `${"[".repeat(50_000)} {{block:1}}`;
  expect(partsOf(text)).toEqual([text]);
});
