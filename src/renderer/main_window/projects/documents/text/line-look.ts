import { findMarkup, type Piece, plainPiece } from "./markup.ts";

/** Where a line stands among those that are code. The first and the last hold the code marks. */
export type CodePart = "code-begin" | "code" | "code-end";

export type LineKind = "paragraph" | "heading" | "quote" | "item" | "task" | "rule" | CodePart;

/** How a line is shown. Its pieces hold all of its text, markup included. */
export interface LineLook {
  readonly kind: LineKind;
  /** Of a heading, 1 to 6; of an item, how deep it lies. */
  readonly level?: number;
  readonly isDone?: boolean;
  readonly pieces: readonly Piece[];
}

const FENCE = /^\s*(`{3,}|~{3,})([^`]*)$/;
const HEADING = /^(#{1,6})\s+/;
const QUOTE = /^\s*(?:>\s?)+/;
const RULE = /^\s*([-*_])(?:\s*\1){2,}\s*$/;
const ITEM = /^(\s*)([-*+]|\d{1,9}[.)])(\s+)(?:(\[[ xX]\])(\s+|$))?/;
const SPACES_PER_LEVEL = 2;

/** Undefined for the lines that are no code. */
export function findCode(lines: readonly { readonly text: string }[]): (CodePart | undefined)[] {
  let opening: string | undefined;
  return lines.map(({ text }) => {
    const [, marks, language] = FENCE.exec(text) ?? [];
    if (!opening) {
      opening = marks;
      return marks ? "code-begin" : undefined;
    }
    if (!marks?.startsWith(opening) || language?.trim()) return "code";
    opening = undefined;
    return "code-end";
  });
}

export function describeLine(text: string, code?: CodePart): LineLook {
  if (code) return { kind: code, pieces: text ? [plainPiece(text, code !== "code")] : [] };
  if (RULE.test(text)) return { kind: "rule", pieces: [plainPiece(text, true)] };
  const item = ITEM.exec(text);
  if (item) return describeItem(text, item);
  const [headingMarks, signs] = HEADING.exec(text) ?? [];
  if (headingMarks) return { kind: "heading", level: signs!.length, pieces: marked(headingMarks, text) };
  const [quoteMarks] = QUOTE.exec(text) ?? [];
  if (quoteMarks) return { kind: "quote", pieces: marked(quoteMarks, text) };
  return { kind: "paragraph", pieces: findMarkup(text) };
}

/** What a reader sees of a line. */
export const bareText = (text: string, code?: CodePart): string =>
  describeLine(text, code)
    .pieces.filter(({ isMark }) => !isMark)
    .map((piece) => piece.text)
    .join("");

function describeItem(text: string, [marks, indent, sign, gap, box, boxGap]: RegExpExecArray): LineLook {
  const isNumbered = /^\d/.test(sign!);
  const pieces: Piece[] = [
    ...(indent ? [{ text: indent, isMark: true, look: "indent" }] : []),
    { text: sign! + gap, isMark: true, look: isNumbered ? "number" : "bullet" },
    ...(box ? [{ text: box + boxGap, isMark: true, look: "box" }] : []),
    ...findMarkup(text.slice(marks.length)),
  ];
  const level = Math.floor(indent!.replaceAll("\t", "  ").length / SPACES_PER_LEVEL);
  return box ? { kind: "task", level, isDone: box !== "[ ]", pieces } : { kind: "item", level, pieces };
}

const marked = (marks: string, text: string): Piece[] => [
  plainPiece(marks, true),
  ...findMarkup(text.slice(marks.length)),
];
