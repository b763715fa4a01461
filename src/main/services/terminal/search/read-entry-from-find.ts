import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { beginningToRead } from "../../../libs/beginning-of.ts";
import { countBlocksBefore } from "../../data-grid/queries/document-walk.ts";
import { READS_EVERYTHING } from "../../reading-scope/reading-scope.ts";
import { readDocumentPage } from "../../vault-query/documents/queries/read-document-page.ts";
import { selectTextsToRead } from "../../vault-query/documents/queries/select-texts-to-read.ts";
import { placeTexts } from "../../vault-query/reading/place-texts.ts";
import { titleOf } from "../../vault-query/shorten-content.ts";

export interface EntryFromFind {
  readonly title: string;
  /** From the found text on. */
  readonly content: string;
}

const WALK = { maxDepth: 100, isBounded: false };
const MOST_BLOCKS = 400;

/** What the chat bot asks of a vault in its thread. */
export const TERMINAL_QUERIES = { entryFromFind: readEntryFromFind };

/** The entry to which a found text belongs. Nothing where it is gone. */
function readEntryFromFind(
  db: QueryConnection,
  { blockId, mostCharacters }: { readonly blockId: number; readonly mostCharacters: number },
): EntryFromFind | null {
  const place = placeTexts(db, [blockId], READS_EVERYTHING).get(blockId);
  if (!place) return null;
  const { documentId: rootId } = place;
  const title = titleOf(place.title);
  const page = readDocumentPage(db, {
    ...WALK,
    rootId,
    offset: findStart(db, rootId, blockId),
    limit: MOST_BLOCKS,
    maxCharsPerBlock: mostCharacters,
    reader: { ...READS_EVERYTHING, isUser: true },
  });
  if ("missing" in page) return null;
  const texts = page.blocks.map(({ content }) => content.trim()).filter(Boolean);
  const isWhole = !page.hasMore && page.blocks.every(({ truncated }) => !truncated);
  return { title, content: shorten(withoutTitle(texts, title).join("\n\n"), mostCharacters, isWhole) };
}

/** Some texts are read as a part of what holds them, such as a cell in its table: then reading begins there. */
function findStart(db: QueryConnection, rootId: number, blockId: number): number {
  const containerOf = (id: number) =>
    db.get<{ container: number }>("SELECT container FROM block WHERE _id = ?", id)!.container;
  for (let id = blockId; id !== rootId; id = containerOf(id)) {
    const offset = countBlocksBefore(db, { ...WALK, rootId }, id);
    if (offset === undefined) break;
    const range = { limit: 1, offset, mostChars: 1 };
    const [first] = selectTextsToRead(db, { ...WALK, rootId }, range).ids;
    if (first !== undefined && countBlocksBefore(db, { ...WALK, rootId: id }, first) !== undefined)
      return offset;
  }
  return 0;
}

/** It stands above. Some entries have no other text. */
function withoutTitle(texts: readonly string[], title: string): readonly string[] {
  const [first = "", ...others] = texts;
  const [line, ...rest] = first.split("\n");
  const below = [rest.join("\n").trim(), ...others].filter(Boolean);
  return titleOf(line!) === title && below.length > 0 ? below : texts;
}

function shorten(text: string, mostCharacters: number, isWhole: boolean): string {
  return isWhole && text.length <= mostCharacters ? text : `${beginningToRead(text, mostCharacters)}…`;
}
