import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { type DocumentWalk, selectDocumentIds } from "../../../data-grid/queries/document-walk.ts";
import { findRepeatedBeginnings } from "../../reading/repeated-beginnings.ts";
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
  const ids: number[] = [];
  let end = offset;
  // Few documents say much twice.
  for (let wanted = limit + 1; ; wanted = BLOCKS_AT_ONCE) {
    const some = selectDocumentIds(db, walk, { limit: wanted, offset: end });
    const repeated = findRepeatedBeginnings(db, some);
    for (const id of some) {
      const isRead = tables.isRead(id) || (id !== walk.rootId && repeated.has(id));
      if (!isRead && ids.length === limit) return { ids, end, isWhole: false };
      if (!isRead) ids.push(id);
      end += 1;
    }
    if (some.length < wanted) return { ids, end, isWhole: true };
  }
}
