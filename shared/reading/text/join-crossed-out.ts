/*
 * Gathers the ranges of "delete" marks and of marks whose style has strikethrough, joins those
 * that touch or overlap, and puts one fresh "delete" mark for each result before the remaining
 * marks. The text itself is untouched.
 */
import { type PlainRecord, recordOf } from "../../values.ts";
import { type AnnotatedText, attributesOf } from "../annotated-text.ts";
import { type Range, readRange } from "./range.ts";

/**
 * Word crosses out run by run, and earlier versions noted it as the style of a text. Gives one mark for all that stands
 * together.
 */
export function joinCrossedOut(read: AnnotatedText): AnnotatedText {
  const ranges = read.marks.filter(isCrossedOut).map(({ range }) => readRange(range));
  if (ranges.length === 0) return read;
  const joined = joinRanges(ranges).map(({ start, end }) => ({
    type: "delete",
    range: `[${start}..${end})`,
    attributes: {},
  }));
  // The old "delete" marks go because the joined ones cover them. A styled mark stays for the rest
  // of its style, such as a colour, and loses only its strikethrough.
  const others = read.marks.filter(({ type }) => type !== "delete").map(withoutStrikethrough);
  return { ...read, marks: [...joined, ...others] };
}

const isCrossedOut = (mark: PlainRecord): boolean =>
  mark.type === "delete" || recordOf(attributesOf(mark).style).strikethrough === true;

function withoutStrikethrough(mark: PlainRecord): PlainRecord {
  if (!isCrossedOut(mark)) return mark;
  const attributes = attributesOf(mark);
  const { strikethrough: _, ...style } = recordOf(attributes.style);
  return { ...mark, attributes: { ...attributes, style } };
}

function joinRanges(ranges: readonly Range[]): Range[] {
  const joined: Range[] = [];
  // Sorted by start, a range can only meet the last joined one: [0..3) and [3..7) give [0..7).
  for (const { start, end } of ranges.toSorted((one, other) => one.start - other.start)) {
    const last = joined.at(-1);
    // The larger end wins because a range can lie inside the one before: [0..9) and [2..4) stay
    // [0..9).
    if (last && start <= last.end) joined[joined.length - 1] = { ...last, end: Math.max(last.end, end) };
    else joined.push({ start, end });
  }
  return joined;
}
