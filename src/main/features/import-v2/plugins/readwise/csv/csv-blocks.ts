import type { BlockOptions } from "../../../framework/abstract-base-plugin.ts";
import { type BlockDates, parseReadwiseDate, spanOf } from "../readwise-dates.ts";
import { type BookGroup, bookKeyOf, type ReadwiseRow } from "./readwise-row.ts";
import {
  extractCitationEntity,
  extractHighlightEntity,
  extractNoteEntity,
  leadingInteger,
} from "./row-entities.ts";

/** What `createBlock` takes. */
export type BlockParts = readonly [uid: string, content: string, options: BlockOptions];

const EPOCH = new Date(0);

/** A row that doesn't tell its time has that of the earliest highlight of its book. */
export function datesOfBook({ children }: BookGroup): BlockDates {
  const dates = children.flatMap((row) => parseReadwiseDate(row["Highlighted at"]) ?? []);
  return spanOf(dates.map((date) => ({ ctime: date, mtime: date }))) ?? { ctime: EPOCH, mtime: EPOCH };
}

export function describeBook({ row }: BookGroup, uid: string, dates: BlockDates): BlockParts {
  const title = row["Book Title"] ?? "";
  const author = row["Book Author"] ?? "";
  const amazonBookId = row["Amazon Book ID"];
  const documentTags = row["Document tags"] ? row["Document tags"].split(",") : undefined;
  const metadata = {
    ...extractCitationEntity(title, author, amazonBookId, dates.ctime),
    original: { bookTitle: title, bookAuthor: author, amazonBookId, documentTags },
    processed_data: { blockType: "citation", datasource: "readwise" },
  };
  const place = { is_boundary: true, is_entry: true, container: null, sequence: 0 };
  return [uid, bookKeyOf(row), { ...place, ...dates, structure_type: "set", metadata }];
}

interface Place {
  readonly container: string;
  readonly sequence: number;
  readonly date: Date;
}

export function describeHighlight(row: ReadwiseRow, uid: string, { date, ...place }: Place): BlockParts {
  const { component_entities, ...description } = extractHighlightEntity(row, date);
  const metadata = {
    ...description,
    original: { ...row },
    processed_data: {
      blockType: "highlight",
      datasource: "readwise",
      bookTitle: row["Book Title"],
      bookAuthor: row["Book Author"],
      location: row.Location ? leadingInteger(row.Location) : undefined,
      locationType: row["Location Type"],
      color: row.Color,
      tags: row.Tags,
      amazonBookId: row["Amazon Book ID"],
    },
    ...(component_entities && { component_entities }),
  };
  return [uid, row.Highlight ?? "", { ...place, is_entry: false, ctime: date, mtime: date, metadata }];
}

export function describeNote(row: ReadwiseRow, uid: string, { date, ...place }: Place): BlockParts {
  const metadata = {
    ...extractNoteEntity(row),
    original: { ...row },
    processed_data: {
      blockType: "note",
      datasource: "readwise",
      highlight: row.Highlight,
      bookTitle: row["Book Title"],
      bookAuthor: row["Book Author"],
    },
  };
  return [uid, row.Note ?? "", { ...place, is_entry: false, ctime: date, mtime: date, metadata }];
}
