import { indentLists } from "./indent-lists.ts";
import { findLineKinds, type LineKind, lineKindOf } from "./line-kinds.ts";

const QUOTE_MARKS = /^\s*(?:>\s?)+/;
/** Below a text, even a single dash makes a heading of it. */
const UNDERLINE = /^\s*(?:-+|=+)\s*$/;

/**
 * In a document, each line stands by itself. Other programs run lines of Markdown together, unless something between them
 * says that they must not.
 */
export function keepLinesApart(markdown: string): string {
  const written = markdown.replace(/\r\n?/g, "\n").split("\n");
  const kinds = findLineKinds(written);
  const lines = indentLists(written, kinds);
  let isInList = false;
  return lines
    .map((line, index) => {
      const kind = kinds[index]!;
      const next = kinds[index + 1];
      isInList = kind === "item" || (isInList && /^\s/.test(line));
      if (next === undefined) return line;
      return line + separate({ line, kind, isInList }, { line: lines[index + 1]!, kind: next });
    })
    .join("\n");
}

interface WrittenLine {
  readonly line: string;
  readonly kind: LineKind;
}

const BREAK = "  ";
const BLANK_LINE = "\n";

function separate(before: WrittenLine & { readonly isInList: boolean }, next: WrittenLine): string {
  if (before.kind === "quote" && next.kind === "quote") {
    const isText = (line: string) => lineKindOf(line.replace(QUOTE_MARKS, "")) === "text";
    const isTitle = /^[\s>]*\[!/.test(before.line);
    return isText(before.line) && isText(next.line) && !isTitle ? endWithBreak(before.line) : "";
  }
  const goesOn = before.isInList ? /^\s/.test(next.line) : before.kind === "text";
  if (goesOn && UNDERLINE.test(next.line)) return BLANK_LINE;
  if (next.kind === "text") {
    if (before.isInList) return goesOn ? endWithBreak(before.line) : BLANK_LINE;
    if (before.kind === "text") return endWithBreak(before.line);
    return before.kind === "quote" || before.kind === "table" ? BLANK_LINE : "";
  }
  // A list that begins with another number than 1 would go on in the text.
  const wouldJoin =
    next.kind === "rule" ||
    next.kind === "table" ||
    (next.kind === "item" && /^\s*(?!1[.)])\d/.test(next.line));
  const isText =
    before.kind === "text" || (before.kind === "item" && indentOf(next.line) > indentOf(before.line));
  return isText && wouldJoin ? BLANK_LINE : "";
}

const indentOf = (line: string): number => line.length - line.trimStart().length;

const endWithBreak = (line: string): string => (/(?: {2}|\\)$/.test(line) ? "" : BREAK);
