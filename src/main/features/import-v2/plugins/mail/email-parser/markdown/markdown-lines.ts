import { NOTES } from "./left-out-formats.ts";

/** Text and blocks of code in turn. */
const CODE_BLOCK = /^(```\n.*?\n```)$/ms;

/** A line of these makes a heading of the lines before it, such as that above a signature. */
const UNDERLINE = new RegExp(String.raw`\n(?<=[^\n]\n)(?=${NOTES}(?:-+|=+)${NOTES}(?:\n|$))`, "g");
/** Markdown keeps the addresses of links in such lines, and shows none of them. */
const LINK_DEFINITION = new RegExp(String.raw`^(${NOTES})\[(?=[^\]\n]+\]${NOTES}:)`, "gm");

/** Takes out white space that means nothing. In code it does. */
export function tidyLines(markdown: string): string {
  return mapParts(markdown, tidyText, (code) => code).trim();
}

/** Marks every line. Between paragraphs the quote breaks off, so that each can stand by itself. */
export function quoteLines(markdown: string): string {
  return mapParts(
    markdown,
    (text) => text.replace(/(^|\n)(?=[^\n])/g, "$1> "),
    (code) => `> ${code.replaceAll("\n", "\n> ")}`,
  );
}

function tidyText(text: string): string {
  return text
    .replace(/\n{3,}/g, "\n\n")
    .split("\n")
    .map((line) => line.replace(/^[ \t]+/, "").trimEnd())
    .join("\n")
    .replace(UNDERLINE, "\n\n")
    .replace(LINK_DEFINITION, "$1\\[");
}

function mapParts(
  markdown: string,
  mapText: (text: string) => string,
  mapCode: (code: string) => string,
): string {
  if (!markdown.includes("```")) return mapText(markdown);
  return markdown
    .split(CODE_BLOCK)
    .map((part, index) => (index % 2 === 0 ? mapText(part) : mapCode(part)))
    .join("");
}
