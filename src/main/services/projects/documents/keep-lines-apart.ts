type LineKind = "blank" | "code" | "heading" | "rule" | "item" | "table" | "quote" | "text";

const FENCE = /^\s*(`{3,}|~{3,})([^`]*)$/;
const QUOTE_MARKS = /^\s*(?:>\s?)+/;
/** The first that fits holds. */
const KINDS: readonly (readonly [LineKind, RegExp])[] = [
  ["blank", /^\s*$/],
  ["heading", /^#{1,6}\s/],
  // Below a text, even a single dash makes a heading of it.
  ["rule", /^\s*(?:([-*_])(?:\s*\1){2,}|--?)\s*$/],
  ["item", /^\s*(?:[-*+]|\d{1,9}[.)])\s/],
  ["table", /^\s*\|/],
  ["quote", /^\s*>/],
];

/**
 * In a document, each line stands by itself. Other programs run lines of Markdown together, unless something between them
 * says that they must not.
 */
export function keepLinesApart(markdown: string): string {
  const lines = markdown.replace(/\r\n?/g, "\n").split("\n");
  const kinds = findKinds(lines);
  let isInList = false;
  return lines
    .map((line, index) => {
      const [kind, next] = [kinds[index]!, kinds[index + 1]];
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
    const isText = (line: string) => kindOf(line.replace(QUOTE_MARKS, "")) === "text";
    const isTitle = /^[\s>]*\[!/.test(before.line);
    return isText(before.line) && isText(next.line) && !isTitle ? endWithBreak(before.line) : "";
  }
  if (next.kind === "text") {
    if (before.isInList) return /^\s/.test(next.line) ? endWithBreak(before.line) : BLANK_LINE;
    if (before.kind === "text") return endWithBreak(before.line);
    return before.kind === "quote" || before.kind === "table" ? BLANK_LINE : "";
  }
  // A list that begins with another number than 1 would go on in the text, and a rule would make a heading of it.
  const wouldJoin =
    next.kind === "rule" ||
    next.kind === "table" ||
    (next.kind === "item" && /^\s*(?!1[.)])\d/.test(next.line));
  return before.kind === "text" && wouldJoin ? BLANK_LINE : "";
}

const endWithBreak = (line: string): string => (/(?: {2}|\\)$/.test(line) ? "" : BREAK);

function findKinds(lines: readonly string[]): LineKind[] {
  let opening: string | undefined;
  return lines.map((line) => {
    const [, marks, language] = FENCE.exec(line) ?? [];
    if (!opening) {
      opening = marks;
      return marks ? "code" : kindOf(line);
    }
    if (marks?.startsWith(opening) && !language?.trim()) opening = undefined;
    return "code";
  });
}

const kindOf = (line: string): LineKind => KINDS.find(([, pattern]) => pattern.test(line))?.[0] ?? "text";
