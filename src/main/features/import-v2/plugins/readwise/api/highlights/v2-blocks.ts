import type { PluginBlockOutput } from "../../../../framework/plugin-block-output.ts";
import { type BlockDates, findValidDate, firstValidDate, spanOf } from "../../readwise-dates.ts";
import type { V2Book, V2Highlight } from "../readwise-api-records.ts";
import { v2BookUid, v2HighlightUid, v2NoteUid } from "../source-uids.ts";
import {
  extractV2CitationEntity,
  extractV2HighlightEntity,
  extractV2NoteEntity,
  tagNamesOf,
} from "./v2-entities.ts";

const SOURCE = { datasource: "readwise", apiVersion: "v2" } as const;

/** Each book, followed by its highlights and their notes. */
export function* buildV2Blocks(books: readonly V2Book[]): Generator<PluginBlockOutput> {
  for (const book of books) {
    const highlights = book.highlights.filter(({ is_discard, is_deleted }) => !is_discard && !is_deleted);
    yield buildBookBlock(book, highlights);
    for (const [index, highlight] of highlights.entries()) {
      const note = highlight.note?.trim() ?? "";
      yield buildHighlightBlock(highlight, book, { sequence: index + 1, hasNote: note !== "" });
      if (note) yield buildNoteBlock(note, highlight, book);
    }
  }
}

function buildBookBlock(book: V2Book, highlights: readonly V2Highlight[]): PluginBlockOutput {
  const { highlights: _highlights, last_highlight_at, updated, ...original } = book;
  return {
    source_uid: v2BookUid(book.user_book_id),
    content: book.title,
    ...deriveBookDateRange(book, highlights),
    structure_type: "set",
    is_boundary: true,
    is_entry: true,
    container: null,
    sequence: 0,
    metadata: {
      ...extractV2CitationEntity(book),
      original,
      processed_data: { blockType: "citation", ...SOURCE },
    },
  };
}

function buildHighlightBlock(
  highlight: V2Highlight,
  book: V2Book,
  { sequence, hasNote }: { readonly sequence: number; readonly hasNote: boolean },
): PluginBlockOutput {
  const { text, is_discard, is_deleted, ...original } = highlight;
  const { component_entities, ...description } = extractV2HighlightEntity(highlight, hasNote, book);
  return {
    source_uid: v2HighlightUid(highlight.id),
    content: text,
    ...datesOfHighlight(highlight),
    structure_type: "sequence",
    is_boundary: false,
    is_entry: false,
    container: v2BookUid(book.user_book_id),
    sequence,
    metadata: {
      ...description,
      original,
      processed_data: {
        blockType: "highlight",
        ...SOURCE,
        bookTitle: book.title,
        bookAuthor: book.author,
        location: highlight.location,
        locationType: highlight.location_type,
        color: highlight.color,
        tags: tagNamesOf(highlight).join(","),
        ...(book.asin && { amazonBookId: book.asin }),
      },
      ...(component_entities && { component_entities }),
    },
  };
}

function buildNoteBlock(note: string, highlight: V2Highlight, book: V2Book): PluginBlockOutput {
  const { title: bookTitle, author: bookAuthor } = book;
  return {
    source_uid: v2NoteUid(highlight.id),
    content: note,
    ...datesOfHighlight(highlight),
    structure_type: "sequence",
    is_boundary: false,
    is_entry: false,
    container: v2HighlightUid(highlight.id),
    sequence: 1,
    metadata: {
      ...extractV2NoteEntity(note, { highlightText: highlight.text, bookTitle, bookAuthor }),
      processed_data: { blockType: "note", ...SOURCE, highlight: highlight.text, bookTitle, bookAuthor },
    },
  };
}

const datesOfHighlight = ({ highlighted_at, created_at, updated_at }: V2Highlight): BlockDates => ({
  ctime: firstValidDate(highlighted_at, created_at, updated_at),
  mtime: firstValidDate(updated_at, highlighted_at, created_at),
});

/** From the first highlight to the last change of one. */
export function deriveBookDateRange(
  { last_highlight_at, updated }: V2Book,
  highlights: readonly V2Highlight[],
): BlockDates {
  const dated = highlights.filter((each) =>
    findValidDate(each.highlighted_at, each.created_at, each.updated_at),
  );
  return (
    spanOf(dated.map(datesOfHighlight)) ?? {
      ctime: firstValidDate(last_highlight_at, updated),
      mtime: firstValidDate(updated, last_highlight_at),
    }
  );
}
