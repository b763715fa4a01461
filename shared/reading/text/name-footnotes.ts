import { type AnnotatedText, attributesOf } from "../annotated-text.ts";
import { readRange } from "./range.ts";

const TO_BLOCK = /^kestrune:\/\/internal\/[^/]*\/block\//;

/** Some sources only tell by its link that something raised is the sign of a note. Its attribute `footnote` says so. */
export function nameFootnotes(read: AnnotatedText): AnnotatedText {
  if (!read.marks.some(({ type }) => type === "superscript")) return read;
  const linked = new Set(
    read.marks.filter((mark) => TO_BLOCK.test(String(attributesOf(mark).url))).map(({ range }) => range),
  );
  const marks = read.marks.map((mark) => {
    const { footnote, ...attributes } = attributesOf(mark);
    if (mark.type !== "superscript" || footnote || !linked.has(mark.range)) return mark;
    const { start, end } = readRange(mark.range);
    return { ...mark, attributes: { ...attributes, footnote: read.text.slice(start, end) } };
  });
  return { ...read, marks };
}
