/*
 * Checks the cut at blank lines: none for an empty text, several in a row as one, and those within
 * a fence, closed or not, left alone.
 */
import { expect, it } from "vitest";
import { splitContentIntoParagraphs } from "./split-content-into-paragraphs.ts";

it.each([
  ["nothing", " \n\n", [""]],
  ["lines that belong together", "  One\ntwo\n\n\n\nthree", ["  One\ntwo", "three"]],
  ["code with blank lines", "```\na\n\nb\n```\n\nAfter", ["```\na\n\nb\n```", "After"]],
  ["code that never ends", "Before\n\n ~~~\na\n\nb", ["Before", " ~~~\na\n\nb"]],
])("cuts %s", (_, text, paragraphs) => {
  expect(splitContentIntoParagraphs(text)).toEqual(paragraphs);
});
