import { type PlainRecord, recordOf } from "../values.ts";

/**
 * What is missing within an entry, though the rest of it could be read. Importers put it into the metadata of a block, as
 * `unreadParts`. Readers get a line in brackets for each of these facts, which is never searched.
 */
export interface UnreadParts {
  /** Of a document with pages. */
  readonly pages?: { readonly withoutText: number; readonly all: number };
  /** The font of some text doesn't say which letters it shows. */
  readonly hasUnknownLetters?: boolean;
  /** A piece of the document has a form that nothing here reads. */
  readonly hasUnknownPart?: boolean;
  /** There is more than this. */
  readonly hasUnknownRest?: boolean;
  /** The text is what the file said then, by now it can't be read. Milliseconds since the epoch. */
  readonly isTextOf?: number;
}

const DAY = new Intl.DateTimeFormat("en-GB", { dateStyle: "long" });

/** The lines that tell of it, in brackets. */
export function tellUnreadParts(parts: UnreadParts): string[] {
  const { pages, hasUnknownLetters, hasUnknownPart, hasUnknownRest, isTextOf } = parts;
  const lines = [
    isTextOf !== undefined &&
      `The file has changed since ${DAY.format(isTextOf)} and can't be read now. This is its earlier text.`,
    pages && pages.withoutText > 0 && tellPages(pages),
    hasUnknownLetters && "Some text can't be read: its font doesn't say which letters it shows.",
    hasUnknownPart && "A part of this document can't be read.",
    hasUnknownRest && "The rest of this note can't be read.",
  ];
  return lines.flatMap((line) => (line ? `[${line}]` : []));
}

/** The same for a block. They stand right below its text, or below the title that it is. */
export const unreadLinesOf = ({ unreadParts }: PlainRecord): string[] =>
  tellUnreadParts(recordOf(unreadParts) as UnreadParts);

const tellPages = ({ withoutText, all }: NonNullable<UnreadParts["pages"]>): string =>
  `${withoutText} of ${all} pages ${withoutText === 1 ? "has" : "have"} no text that can be read.`;
