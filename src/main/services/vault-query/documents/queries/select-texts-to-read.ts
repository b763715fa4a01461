import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { type DocumentWalk, selectDocumentIds } from "../../../data-grid/queries/document-walk.ts";
import { findRepetitions } from "../../reading/find-repetitions.ts";
import { ReadQuotes } from "./read-quotes.ts";
import { ReadTables } from "./read-tables.ts";

export interface ReadingRange {
  /** How many blocks to read. */
  readonly limit: number;
  /** How many to pass over, of all that the document has. */
  readonly offset: number;
  /** So much of each block is read. */
  readonly mostChars: number;
}

export interface TextsToRead {
  readonly ids: readonly number[];
  /** Those of them whose speaker may be told only above them. */
  readonly continued: readonly number[];
  /** Where to go on. */
  readonly end: number;
  readonly isWhole: boolean;
}

const BLOCKS_AT_ONCE = 1000;

/** The next blocks of a document such that their reader finds each text once. */
export function selectTextsToRead(
  db: QueryConnection,
  walk: DocumentWalk,
  { limit, offset, mostChars }: ReadingRange,
): TextsToRead {
  const tables = new ReadTables(db, walk.rootId, mostChars);
  const quotes = new ReadQuotes(db, walk.rootId, mostChars);
  const ids: number[] = [];
  const continued: number[] = [];
  /** A message isn't read itself, as a part of it says the same. Whatever comes first in it tells who speaks. */
  let beginsMessage = false;
  let end = offset;
  // Few documents say much twice.
  for (let wanted = limit + 2; ; wanted = BLOCKS_AT_ONCE) {
    const some = selectDocumentIds(db, walk, { limit: wanted, offset: end });
    const isEnd = some.length < wanted;
    const repetitions = findRepetitions(db, some, walk.rootId);
    const wholes = new Set(repetitions.values());
    // Whether the last one is repeated shows in the one after it.
    for (const id of isEnd ? some : some.slice(0, -1)) {
      const isRepetition = id !== walk.rootId && repetitions.has(id);
      const isRead = tables.isRead(id) || quotes.isRead(id) || isRepetition;
      if (!isRead && ids.length === limit) return { ids, continued, end, isWhole: false };
      if (!isRead) {
        if (ids.length === 0 || beginsMessage || wholes.has(id)) continued.push(id);
        ids.push(id);
      }
      beginsMessage = isRepetition && repetitions.get(id) !== ids.at(-1);
      end += 1;
    }
    if (isEnd) return { ids, continued, end, isWhole: true };
  }
}
