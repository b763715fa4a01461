/**
 * Sorts lines of Markdown by the first pattern that fits, while an open fence makes code of
 * whatever follows, up to and including the fence that closes it.
 */
export type LineKind = "blank" | "code" | "heading" | "rule" | "item" | "table" | "quote" | "text";

const FENCE = /^\s*(`{3,}|~{3,})([^`]*)$/;
/** The first that fits holds. */
const KINDS: readonly (readonly [LineKind, RegExp])[] = [
  ["blank", /^\s*$/],
  ["heading", /^#{1,6}\s/],
  ["rule", /^\s*([-*_])(?:\s*\1){2,}\s*$/],
  ["item", /^\s*(?:[-*+]|\d{1,9}[.)])\s/],
  ["table", /^\s*\|/],
  ["quote", /^\s*>/],
];

/** What each line of a document is. */
export function findLineKinds(lines: readonly string[]): LineKind[] {
  let opening: string | undefined;
  return lines.map((line) => {
    const [, marks, language] = FENCE.exec(line) ?? [];
    if (!opening) {
      opening = marks;
      return marks ? "code" : lineKindOf(line);
    }
    // Four marks close a fence of three, but three don't close one of four. Marks followed by a
    // language close nothing.
    if (marks?.startsWith(opening) && !language?.trim()) opening = undefined;
    return "code";
  });
}

/** Of a line outside code. */
export const lineKindOf = (line: string): LineKind =>
  KINDS.find(([, pattern]) => pattern.test(line))?.[0] ?? "text";
