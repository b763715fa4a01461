/*
 * Turns inline code that spans several lines into a fenced block of its own, for sources whose
 * line ends carry meaning. Each such mark splits its paragraph into three blocks: the text before,
 * the code and the text after. Block markers in the text, the list of blocks and the ranges of the
 * marks have to change together, or they no longer fit each other.
 */
import type { AnnotatedText } from "../../../../../shared/reading/annotated-text.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";
import { BLOCK_MARKER } from "../../../features/import-v2/parsing/annotation-types.ts";
import { meansLineEnds } from "../../../features/import-v2/parsing/means-line-ends.ts";
import { attributesOf, parseRange } from "./annotation-records.ts";
import type { TransformContext } from "./transform-context.ts";

/** Messengers mark shared code like a word in a text. Lines of code need a block of their own, or they are joined. */
export function setCodeApart(
  annotated: AnnotatedText,
  { currentBlock, sourceFormat }: TransformContext,
): AnnotatedText {
  const codes = annotated.marks.filter(({ type }) => type === "code_inline");
  if (codes.length === 0 || !meansLineEnds(currentBlock.metadata, sourceFormat)) return annotated;
  // From the last mark to the first: a split moves only what follows its start, so the ranges of
  // earlier codes still hold.
  return codes.reduceRight(putIntoBlock, annotated);
}

function putIntoBlock(annotated: AnnotatedText, code: PlainRecord): AnnotatedText {
  const { text, blocks, marks } = annotated;
  const { start, end } = parseRange(code.range) ?? { start: 0, end: 0 };
  // Two markers ahead of the code make three pieces and the index 1. A missing range gives -1,
  // thus no paragraph, and the text stays as it is.
  const index = text.slice(0, start).split(BLOCK_MARKER).length - 2;
  const paragraph = blocks[index];
  const lines = text.slice(start, end);
  const isInText = paragraph?.type === "paragraph" && String(paragraph.parents) === "";
  if (!isInText || !lines.includes("\n")) return annotated;
  const fence = { ...paragraph, type: "fence", attributes: { language: attributesOf(code).language } };
  const move = (mark: PlainRecord): PlainRecord => {
    const range = parseRange(mark.range);
    if (!range || range.end <= start) return mark;
    // Two markers are added, one at each end of the code. With code at 5 to 9, a mark from 10 to
    // 12 moves to 12 to 14, and one from 2 to 12 grows to 2 to 14.
    const newStart = range.start + Number(range.start >= start) + Number(range.start >= end);
    const newEnd = range.end + 1 + Number(range.end > end);
    return { ...mark, range: `[${newStart}..${newEnd})` };
  };
  return {
    text: [text.slice(0, start), lines, text.slice(end)].join(BLOCK_MARKER),
    blocks: blocks.toSpliced(index, 1, paragraph, fence, paragraph),
    marks: marks.filter(({ type, range }) => type !== code.type || range !== code.range).map(move),
  };
}
