import { ParagraphStyleType } from "../../../parsing/domain-trees/apple-notes-paragraph.ts";
import type { NoteAttributeRun } from "./decode-note.ts";
import { mergeConsecutiveCodeBlocks } from "./merge-code-blocks.ts";
import {
  type CharacterRun,
  consistsOfAttachments,
  type NoteParagraph,
  OBJECT_REPLACEMENT_CHAR,
} from "./note-paragraph.ts";

type Finished = "paragraphIndex" | "isAttachmentParagraph" | "characterRuns";

/** A paragraph under construction. */
type Accumulator = {
  -readonly [Field in keyof Omit<NoteParagraph, Finished>]: NoteParagraph[Field];
} & { readonly characterRuns: CharacterRun[] };

const UNKNOWN_STYLE = -1;
const VISIBLE_STYLES: ReadonlySet<unknown> = new Set(Object.values(ParagraphStyleType));
const BOLD = 1;
const ITALIC = 2;

/** Cuts a note at its line breaks. Lines of code that follow each other stay together. */
export function splitIntoParagraphs(
  text: string,
  attributeRuns: readonly NoteAttributeRun[],
): NoteParagraph[] {
  const paragraphs: NoteParagraph[] = [];
  let current = emptyAccumulator();
  let position = 0;
  const runs = attributeRuns.length > 0 ? attributeRuns : [{ length: text.length }];
  for (const run of runs) {
    const pieces = text.slice(position, position + run.length).split("\n");
    position += run.length;
    for (const [index, piece] of pieces.entries()) {
      if (piece !== "") {
        current.characterRuns.push(buildCharRun(piece, current.text.length, run));
        current.text += piece;
      }
      const isEndOfLine = index < pieces.length - 1;
      // What follows the last line break belongs to a paragraph that another run may style.
      if (isEndOfLine || pieces.length === 1) applyParagraphStyle(current, run);
      if (!isEndOfLine) continue;
      paragraphs.push(closeParagraph(current, paragraphs.length));
      current = emptyAccumulator();
    }
  }
  const merged = mergeConsecutiveCodeBlocks(paragraphs);
  return current.text === "" ? merged : addLastLine(merged, current, paragraphs.length, runs.at(-1)!);
}

/** No other run can style what stands behind the last line break of a text. */
function addLastLine(
  paragraphs: readonly NoteParagraph[],
  line: Accumulator,
  index: number,
  lastRun: NoteAttributeRun,
): NoteParagraph[] {
  const wasCode = line.paragraphStyle === ParagraphStyleType.MONOSPACED;
  // The style of plain text would change nothing but what vaults have stored of it.
  if (isVisible(lastRun)) applyParagraphStyle(line, lastRun);
  const merged = mergeConsecutiveCodeBlocks([...paragraphs, closeParagraph(line, index)]);
  const isJoined = !wasCode && merged.length === paragraphs.length;
  return isJoined ? merged.with(-1, { ...merged.at(-1)!, isNamedWithoutLastLine: true }) : merged;
}

const isVisible = ({ paragraphStyle }: NoteAttributeRun): boolean =>
  VISIBLE_STYLES.has(paragraphStyle?.style) || !!paragraphStyle?.blockQuoteLevel;

/** In the order in which the fields are stored. */
export const emptyAccumulator = (): Accumulator => ({
  text: "",
  paragraphStyle: UNKNOWN_STYLE,
  alignment: undefined,
  indent: undefined,
  isChecklistItem: false,
  checklistDone: false,
  todoUUID: undefined,
  characterRuns: [],
});

export function applyParagraphStyle(
  paragraph: Accumulator,
  { paragraphStyle }: Pick<NoteAttributeRun, "paragraphStyle">,
): void {
  if (!paragraphStyle) return;
  const {
    style = UNKNOWN_STYLE,
    alignment,
    indent,
    todo,
    blockQuoteLevel,
    startingItemNumber,
  } = paragraphStyle;
  paragraph.paragraphStyle = style;
  if (alignment !== undefined) paragraph.alignment = alignment;
  if (indent !== undefined) paragraph.indent = indent;
  if (blockQuoteLevel) paragraph.blockQuoteLevel = blockQuoteLevel;
  if (startingItemNumber) paragraph.listNumber = startingItemNumber;
  if (style !== ParagraphStyleType.CHECKBOX) return;
  paragraph.isChecklistItem = true;
  paragraph.checklistDone = todo?.done ?? false;
  if (todo?.todoUUID?.length) paragraph.todoUUID = Buffer.from(todo.todoUUID).toString("hex");
}

export function buildCharRun(text: string, offset: number, run: NoteAttributeRun): CharacterRun {
  const { underline = 0, strikethrough = 0, superscript = 0, link, color, emphasis } = run;
  const hints = run.fontHints ?? run.font?.fontHints ?? 0;
  const isAttachmentPlaceholder = text === OBJECT_REPLACEMENT_CHAR;
  return {
    text,
    startOffset: offset,
    endOffset: offset + text.length,
    isBold: (hints & BOLD) !== 0,
    isItalic: (hints & ITALIC) !== 0,
    isUnderlined: underline > 0,
    isStrikethrough: strikethrough > 0,
    isSuperscript: superscript > 0,
    isSubscript: superscript < 0,
    link,
    color,
    emphasis,
    isAttachmentPlaceholder,
    ...(isAttachmentPlaceholder && {
      attachmentIdentifier: run.attachmentInfo?.attachmentIdentifier,
      attachmentTypeUti: run.attachmentInfo?.typeUti,
    }),
  };
}

export const closeParagraph = (
  { text, characterRuns, ...style }: Accumulator,
  paragraphIndex: number,
): NoteParagraph => ({
  text,
  paragraphIndex,
  ...style,
  characterRuns,
  isAttachmentParagraph: consistsOfAttachments(characterRuns),
});
