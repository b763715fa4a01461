import { findCode } from "./line-look.ts";
import {
  caretAt,
  isCaret,
  isSameSelection,
  type Line,
  type Position,
  rangeOf,
  replaceRange,
  type Selection,
  type Writing,
} from "./lines.ts";

const INDENT = "  ";
/** What stands before the text of an item or a quote. */
const LEADING_MARKS = /^(\s*)(?:([-*+])\s+(\[[ xX]\]\s+)?|(\d{1,9})([.)])\s+|((?:>\s?)+))/;
const HEADING_MARKS = /^#{1,6}\s+/;
const BOX = /^(\s*(?:[-*+]|\d{1,9}[.)])\s+\[)([ xX])(\])/;
const BULLET = /^\s*[-*+]\s+(?:\[[ xX]\]\s+)?/;
const ITEM = /^\s*(?:[-*+]|\d{1,9}[.)])\s/;
/** An asterisk between two spaces or two digits is only that. */
const SIGNS = /(?!(?<=\d)\*\d)(?:(?<=[^\s*])\*+|\*+(?![\s*]))|`+/g;

/** Begins a new line. A list and a quote go on, and end with an empty line of theirs. */
export function breakLine({ lines, selection }: Writing): Writing {
  const range = rangeOf(selection);
  const { line, column } = range.start;
  const { text } = lines[line]!;
  const code = findCode(lines)[line];
  if (code && code !== "code-end") {
    const [indent] = /^\s*/.exec(text)!;
    return replaceRange(lines, range, `\n${indent.slice(0, column)}`);
  }
  const marks = LEADING_MARKS.exec(text);
  if (!marks || column < marks[0].length) return replaceRange(lines, range, "\n");
  if (isCaret(selection) && !text.slice(marks[0].length).trim()) {
    return replaceRange(lines, wholeLine(lines, line), "");
  }
  return replaceRange(lines, range, `\n${nextMarks(marks)}`);
}

/** Bullets and boxes are no place for the caret: it moves on to the text, or to the line above where it came from there. */
export function leaveBullet({ lines, selection }: Writing, before: Selection): Selection {
  const { line, column } = selection.focus;
  const [bullet = ""] = BULLET.exec(lines[line]!.text) ?? [];
  if (!isCaret(selection) || column >= bullet.length || findCode(lines)[line]) return selection;
  const isStepBack = isSameSelection(before, caretAt(line, column + 1)) && column + 1 === bullet.length;
  const above = lines[line - 1];
  return isStepBack && above ? caretAt(line - 1, above.text.length) : caretAt(line, bullet.length);
}

/** Right behind the marks of a line, the key for deleting backwards takes them away. */
export function dropLeadingMarks({ lines, selection }: Writing): Writing | undefined {
  const { line, column } = selection.focus;
  const { text } = lines[line]!;
  if (!isCaret(selection) || column === 0 || findCode(lines)[line]) return undefined;
  const [marks = ""] = LEADING_MARKS.exec(text) ?? HEADING_MARKS.exec(text) ?? [];
  if (marks.length !== column) return undefined;
  return replaceRange(lines, { start: { line, column: 0 }, end: selection.focus }, "");
}

/** Moves items in or out. Undefined where there is nothing to move: then the key goes to the next control. */
export function indentItems(writing: Writing, direction: 1 | -1): Writing | undefined {
  const { lines, selection } = writing;
  const { start, end } = rangeOf(selection);
  const code = findCode(lines);
  const indents = (line: number) => {
    const { text } = lines[line]!;
    if (!code[line] && !ITEM.test(text)) return false;
    return direction > 0 ? Boolean(code[line]) || canLieDeeper(lines, line) : /^\s/.test(text);
  };
  const moved = lines.flatMap((_, line) =>
    line >= start.line && line <= end.line && indents(line) ? line : [],
  );
  if (moved.length === 0) return undefined;
  const shifts = new Map(moved.map((line) => [line, shiftOf(lines[line]!.text, direction)]));
  const shifted = ({ line, column }: Position) => ({
    line,
    column: Math.max(column + (shifts.get(line) ?? 0), 0),
  });
  return {
    lines: lines.map((each, line) => {
      const shift = shifts.get(line) ?? 0;
      return shift === 0 ? each : { ...each, text: shift > 0 ? INDENT + each.text : each.text.slice(-shift) };
    }),
    selection: { anchor: shifted(selection.anchor), focus: shifted(selection.focus) },
  };
}

/** Checks the box of an item or clears it. Other lines get a box. */
export function toggleBox({ lines, selection }: Writing, line = selection.focus.line): Writing {
  if (findCode(lines)[line]) return { lines, selection };
  const each = lines[line]!;
  const text = BOX.test(each.text)
    ? each.text.replace(BOX, (_, before, sign, after) => before + (sign === " " ? "x" : " ") + after)
    : each.text.replace(/^(\s*)(?:[-*+]\s+)?/, "$1- [ ] ");
  const growth = text.length - each.text.length;
  const { focus } = selection;
  return {
    lines: lines.with(line, { ...each, text }),
    selection: focus.line === line && growth > 0 ? caretAt(line, focus.column + growth) : selection,
  };
}

/** Puts marks such as ** around what is selected within a line, or takes them away. Without a selection, begins and ends them. */
export function toggleMarks({ lines, selection }: Writing, marks: string): Writing | undefined {
  const { start, end } = rangeOf(selection);
  const { line } = start;
  const { text } = lines[line]!;
  if (end.line !== line || findCode(lines)[line]) return undefined;
  // Marks count only right beside a word, behind those of the line.
  const [leading = ""] = LEADING_MARKS.exec(text) ?? HEADING_MARKS.exec(text) ?? [];
  const first = Math.max(start.column, leading.length);
  const selected = text.slice(first, end.column).trim();
  if (!selected && isOpen(text.slice(leading.length, first), text.slice(first), marks)) {
    return endMarks(lines, { line, column: first }, marks);
  }
  const begin = selected ? text.indexOf(selected, first) : first;
  const finish = begin + selected.length;
  const isMarked =
    selected !== "" && endsWithSign(text.slice(0, begin), marks) && startsWithSign(text.slice(finish), marks);
  const from = isMarked ? begin - marks.length : begin;
  const to = isMarked ? finish + marks.length : finish;
  const written = isMarked ? selected : marks + selected + marks;
  const column = from + (isMarked ? 0 : marks.length);
  return {
    lines: replaceRange(lines, { start: { line, column: from }, end: { line, column: to } }, written).lines,
    selection: { anchor: { line, column }, focus: { line, column: column + selected.length } },
  };
}

/** The caret stands right before the closing marks and goes on behind them. Around nothing, both go. */
function endMarks(lines: readonly Line[], { line, column }: Position, marks: string): Writing {
  const before = lines[line]!.text.slice(0, column);
  const written = before.trimEnd();
  const spaces = before.slice(written.length);
  const isEmpty = endsWithSign(written, marks);
  // Only the caret moves, which is no step to take back.
  if (!isEmpty && !spaces) return { lines, selection: caretAt(line, column + marks.length) };
  const start = { line, column: written.length - (isEmpty ? marks.length : 0) };
  // A space before the closing marks would keep them from counting.
  const ended = isEmpty ? spaces : marks + spaces;
  return replaceRange(lines, { start, end: { line, column: column + marks.length } }, ended);
}

/** Whether these marks were begun before the caret, and end right behind it. */
function isOpen(before: string, after: string, marks: string): boolean {
  const signs = before.trimEnd().match(SIGNS) ?? [];
  return startsWithSign(after, marks) && signs.filter((sign) => holds(sign, marks)).length % 2 === 1;
}

const endsWithSign = (text: string, marks: string): boolean => holds(/(\*+|`+)$/.exec(text)?.[0], marks);
const startsWithSign = (text: string, marks: string): boolean => holds(/^(\*+|`+)/.exec(text)?.[0], marks);

/** Three asterisks are those of both bold and italic text. */
const holds = (sign: string | undefined, marks: string): boolean =>
  sign?.[0] === marks[0] && (marks === "*" ? sign!.length % 2 === 1 : sign!.length >= marks.length);

const wholeLine = (lines: readonly Line[], line: number) => ({
  start: { line, column: 0 },
  end: { line, column: lines[line]!.text.length },
});

function nextMarks([all, indent, bullet, box, number, dot]: RegExpExecArray): string {
  if (number) return `${indent}${Number(number) + 1}${dot} `;
  if (bullet) return `${indent}${bullet} ${box ? "[ ] " : ""}`;
  return all;
}

/** An item lies at most one level below the one before it. */
function canLieDeeper(lines: readonly Line[], line: number): boolean {
  const above = lines[line - 1]?.text ?? "";
  return ITEM.test(above) && indentOf(lines[line]!.text) <= indentOf(above);
}

const indentOf = (text: string): number => text.length - text.trimStart().length;

const shiftOf = (text: string, direction: 1 | -1): number =>
  direction > 0 ? INDENT.length : -Math.min(indentOf(text), text.startsWith("\t") ? 1 : INDENT.length);
