import type { NoteColor } from "./decode-note.ts";

/** Stands in a text wherever an attachment, a tag or a link to a note sits. */
export const OBJECT_REPLACEMENT_CHAR = "\uFFFC";

/** A stretch of a paragraph that looks the same throughout. */
export interface CharacterRun {
  readonly text: string;
  readonly startOffset: number;
  readonly endOffset: number;
  readonly isBold: boolean;
  readonly isItalic: boolean;
  readonly isUnderlined: boolean;
  readonly isStrikethrough: boolean;
  readonly isSuperscript: boolean;
  readonly isSubscript: boolean;
  readonly link?: string | undefined;
  readonly color?: NoteColor | undefined;
  readonly emphasis?: number | undefined;
  readonly isAttachmentPlaceholder: boolean;
  readonly attachmentIdentifier?: string | undefined;
  readonly attachmentTypeUti?: string | undefined;
  /** What its source calls the attachment. */
  readonly attachmentName?: string | undefined;
  readonly hashtag?: string | undefined;
  /** The address of another note, in the scheme of Notes. */
  readonly noteLink?: string | undefined;
  /** The title under which that note is shown. */
  readonly noteTitle?: string | undefined;
  readonly mention?: string | undefined;
}

/** The content of a block is the JSON of one of these, which begins with the text. */
export interface NoteParagraph {
  readonly text: string;
  /** Numbers are left out where paragraphs have become one. */
  readonly paragraphIndex: number;
  /** A `ParagraphStyleType`, or -1. */
  readonly paragraphStyle: number;
  readonly alignment?: number | undefined;
  readonly indent?: number | undefined;
  readonly isChecklistItem: boolean;
  readonly checklistDone: boolean;
  readonly todoUUID?: string | undefined;
  readonly blockQuoteLevel?: number | undefined;
  /** Of an item in a numbered list. */
  readonly listNumber?: number | undefined;
  readonly characterRuns: readonly CharacterRun[];
  /** It consists of nothing but attachments. */
  readonly isAttachmentParagraph: boolean;
  /** Vaults know some code by all other lines, since its last one stood apart. This isn't stored. */
  readonly isNamedWithoutLastLine?: boolean;
}

export const consistsOfAttachments = (runs: readonly CharacterRun[]): boolean =>
  runs.length > 0 && runs.every(({ isAttachmentPlaceholder }) => isAttachmentPlaceholder);

/** The same paragraph with other runs in their places. Its text and all offsets follow them. */
export function replaceRuns(
  paragraph: NoteParagraph,
  replace: (run: CharacterRun) => readonly CharacterRun[],
): NoteParagraph {
  const characterRuns: CharacterRun[] = [];
  let text = "";
  let end = 0;
  for (const run of paragraph.characterRuns) {
    // Line breaks of code belong to no run.
    text += paragraph.text.slice(end, run.startOffset);
    end = run.endOffset;
    for (const replacement of replace(run)) {
      const startOffset = text.length;
      text += replacement.text;
      characterRuns.push({ ...replacement, startOffset, endOffset: text.length });
    }
  }
  text += paragraph.text.slice(end);
  return { ...paragraph, text, characterRuns, isAttachmentParagraph: consistsOfAttachments(characterRuns) };
}
