/*
 * Finds the headings in a mail's markdown and whether it has lists, tables, links or images. Lines
 * are tested one by one, so markup that spans several isn't seen.
 */
import type { ContentStructure } from "../email-metadata.ts";

const HEADING = /^(#{1,6})\s+(\S.*)$/;
const LIST_ITEM = /^\s*(?:[-*+]|\d+\.)\s/;
const LINK = /\[[^[\]]+\]\([^)]+\)/;
const IMAGE = /!\[[^[\]]*\]\([^)]+\)/;

export function analyzeMarkdownStructure(markdown: string): ContentStructure {
  const lines = markdown.split("\n");
  return {
    headings: lines.flatMap(readHeading),
    sections: [{ type: "body", content: markdown, wordCount: markdown.split(/\s+/).length }],
    hasLists: lines.some((line) => LIST_ITEM.test(line)),
    hasTables: lines.some((line) => line.lastIndexOf("|") - line.indexOf("|") > 1),
    hasLinks: lines.some((line) => LINK.test(upToLastTarget(line))),
    hasImages: lines.some((line) => IMAGE.test(upToLastTarget(line))),
  };
}

function readHeading(line: string): ContentStructure["headings"] {
  const [, marks, text] = HEADING.exec(line) ?? [];
  // "## Plan" gives level 2 and "Plan". Other lines give an empty array, which `flatMap` drops.
  return marks && text ? [{ level: marks.length, text: text.trim() }] : [];
}

/** Without what the patterns would search through again and again for an end. */
function upToLastTarget(line: string): string {
  // Without a closing parenthesis the index is -1, and nothing is left to search.
  return line.slice(0, line.lastIndexOf(")") + 1);
}
