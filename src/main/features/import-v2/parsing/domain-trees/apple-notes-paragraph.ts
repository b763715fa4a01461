import { z } from "zod";
import { parseRecord } from "../../../../../../shared/values.ts";

/** The numbers by which Apple Notes stores how a paragraph looks. All others are plain text. */
export const ParagraphStyleType = {
  TITLE: 0,
  HEADING: 1,
  SUBHEADING: 2,
  MONOSPACED: 4,
  DOTTED_LIST: 100,
  DASHED_LIST: 101,
  NUMBERED_LIST: 102,
  CHECKBOX: 103,
} as const;

const text = z.string().nullish();
const flag = z.boolean().nullish();

const characterRunSchema = z.object({
  text: z.string(),
  isBold: flag,
  isItalic: flag,
  isUnderlined: flag,
  isStrikethrough: flag,
  isSuperscript: flag,
  isSubscript: flag,
  link: text,
  /** The number of a highlight's colour. */
  emphasis: z.number().nullish(),
  isAttachmentPlaceholder: flag,
  attachmentIdentifier: text,
  attachmentTypeUti: text,
  attachmentName: text,
  hashtag: text,
  /** The address of another note. */
  noteLink: text,
  /** The title of that note. */
  noteTitle: text,
  mention: text,
});

/** A paragraph as the importer of Apple Notes writes it into its block. */
export const appleNotesParagraphSchema = z.object({
  text: z.string(),
  paragraphStyle: z.number().nullish(),
  checklistDone: flag,
  /** Of an item in a numbered list. */
  listNumber: z.number().nullish(),
  blockQuoteLevel: z.number().nullish(),
  characterRuns: z.array(characterRunSchema).nullish(),
});

/** What somebody reads of such a block, without its formatting; nothing of another text, such as a title. */
export function readParagraphText(content: string): string | undefined {
  const json = content.startsWith('{"text":') ? parseRecord(content) : undefined;
  const paragraph = appleNotesParagraphSchema.safeParse(json).data;
  if (!paragraph) return undefined;
  const { text, characterRuns } = paragraph;
  if (!characterRuns?.some(({ isAttachmentPlaceholder }) => isAttachmentPlaceholder)) return text;
  return characterRuns
    .map((run) => (run.isAttachmentPlaceholder ? textOfPlaceholder(run) : run.text))
    .join("");
}

const textOfPlaceholder = ({ hashtag, noteTitle, mention, attachmentName }: AppleNotesCharacterRun): string =>
  hashtag || noteTitle || mention || attachmentName || "";

export type AppleNotesParagraph = z.infer<typeof appleNotesParagraphSchema>;
export type AppleNotesCharacterRun = z.infer<typeof characterRunSchema>;
