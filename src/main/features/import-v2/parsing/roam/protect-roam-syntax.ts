import type { Root } from "mdast";
import {
  protectText,
  unprotectPass,
  unprotectText,
} from "../../../../../../shared/markdown/protected-text.ts";
import { enclosureFinder, patternFinder, type SyntaxFinder } from "./find-syntax.ts";

const FENCE = "```";
/** Stands for the blanks in a page's name, which would keep a link to it from being one. No writer uses it. */
const BLANK = "\uFFFB";

/** What a link leads to may stand in angle brackets, as in "[words](<[[page]]>)". */
const TARGET_START = String.raw`(?<=\]\()<(?:\(\(|[a-z][a-z\d+.-]+:|${protectText("[[")})`;
const ADDRESS = String.raw`(?:https?:\/\/|www\.)[^\s<>()[\]]*`;
const SIGNS = new RegExp(
  [
    // Markdown itself leaves out the signs behind an address.
    `(${ADDRESS})`,
    // Roam knows no tags of HTML.
    `(?!${TARGET_START})<`,
    String.raw`\(\([\w-]+\)\)`,
    String.raw`(?<!\*)\*\*(?!\*)|(?<!_)__(?!_)`,
    // Single ones mean nothing to it. Within a word or an address, markdown takes an underscore for text, too.
    String.raw`(?<![*\\])\*(?!\*)|(?<![\p{L}\p{N}_\\])_(?!_)|(?<![_\\])_(?![\p{L}\p{N}_@])`,
  ].join("|"),
  "giu",
);

const REPLACEMENTS: readonly SyntaxFinder<string>[] = [
  // Roam ends code behind its last character, markdown on a line of its own.
  enclosureFinder({ open: FENCE, close: FENCE, end: /```/g }, (_match, code = "") =>
    /\n.*[^\n]$/s.test(code) ? `${FENCE}${code}\n${FENCE}` : undefined,
  ),
  // Backticks would be those of code, in which signs mean themselves.
  enclosureFinder({ open: "{{", close: "}}", end: /\}\}|[\n`]/g }, protectText),
  enclosureFinder({ open: "[[", close: "]]", end: /\]\]|[\n`]/g }, (match) =>
    protectText(match).replaceAll(" ", BLANK),
  ),
  patternFinder(SIGNS, (match, address) => address ?? protectText(match)),
];

/** The text with names, ids, components and signs that Roam reads in its own way in a form that a markdown parser leaves in one piece. */
export function protectRoamSyntax(text: string): string {
  return REPLACEMENTS.reduce((source, find) => {
    let replaced = "";
    let position = 0;
    for (const { start, end, result } of find(source)) {
      replaced += source.slice(position, start) + result;
      position = end;
    }
    return replaced + source.slice(position);
  }, text);
}

export const unprotectRoamSyntax = (tree: Root): void =>
  unprotectPass(tree, (text) => unprotectText(text).replaceAll(BLANK, " "));
