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
  // Roam knows no tags.
  patternFinder(/<|\(\([\w-]+\)\)|(?<!\*)\*\*(?!\*)|(?<!_)__(?!_)/g, protectText),
];

/** The text with names, ids, components and signs for bold and italic text in a form that a markdown parser leaves in one piece. */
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
