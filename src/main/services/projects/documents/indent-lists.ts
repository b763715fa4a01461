import type { LineKind } from "./line-kinds.ts";

interface OpenItem {
  readonly level: number;
  /** Where its text begins. */
  readonly column: number;
}

const SPACES_PER_LEVEL = 2;
/** With one more, an item is taken for code. */
const MOST_SPACES = 3;
const SIGN = /^(?:[-*+]|\d{1,9}[.)])\s{1,4}/;

/** In a document, two spaces put a line into an item. Elsewhere it has to reach the item's text. */
export function indentLists(lines: readonly string[], kinds: readonly LineKind[]): string[] {
  let around: readonly OpenItem[] = [];
  let shift = 0;
  return lines.map((line, index) => {
    const kind = kinds[index];
    if (kind === "blank") return line;
    if (kind === "code" && kinds[index - 1] === "code") return " ".repeat(shift) + line;
    const text = line.trimStart();
    const indent = line.slice(0, line.length - text.length);
    const level = Math.floor(widthOf(indent, 2) / SPACES_PER_LEVEL);
    around = around.filter((item) => item.level < level);
    const least = around.at(-1)?.column ?? 0;
    const present = widthOf(indent, 4);
    const most = kind === "item" ? least + MOST_SPACES : Number.POSITIVE_INFINITY;
    const column = Math.min(Math.max(present, least), most);
    shift = Math.max(column - present, 0);
    const [sign] = (kind === "item" && SIGN.exec(text)) || [];
    if (sign) around = [...around, { level, column: column + sign.length }];
    return column === present ? line : " ".repeat(column) + text;
  });
}

const widthOf = (indent: string, tab: number): number => indent.replaceAll("\t", " ".repeat(tab)).length;
