/*
 * Collects texts by the names that messages have in their source, so that an answer can be shown
 * with what it answers. The rows at hand come first, and just the names missing from them are
 * queried, batch by batch. A name that isn't found has no entry in the map.
 */
import { writtenTextOf } from "../../../../../shared/reading/title-of.ts";
import { queryRows, type RowQuery } from "../../queries/query-rows.ts";
import type { DocumentRow } from "../document/document-row.ts";

const MOST_AT_ONCE = 500;

/** What the messages of a document answer, by the names that it has in their source. Mostly it is one of these rows. */
export async function fetchAnswered(
  database: string,
  rows: readonly DocumentRow[],
  signal: AbortSignal,
): Promise<ReadonlyMap<string, string>> {
  const texts = new Map(rows.map(({ uid, source }) => [uid, source]));
  const answered = new Set(rows.flatMap(({ speaker }) => speaker?.answers || []));
  const uids = [...answered].filter((uid) => !texts.has(uid));
  // Takes the rows to be of one datastore. Without rows there are no names either, so the
  // undefined value is never sent.
  const isOfSource = { field: "datastoreId", operator: "eq", value: rows[0]?.datastoreId } as const;
  // 1,200 names make batches of 500, 500 and 200.
  for (let start = 0; start < uids.length; start += MOST_AT_ONCE) {
    signal.throwIfAborted();
    const isAnswered = { field: "sourceUid", operator: "in", value: uids.slice(start, start + MOST_AT_ONCE) };
    const request: RowQuery<"blocks"> = {
      database,
      entity: "blocks",
      filters: [isAnswered, isOfSource],
      sorts: [],
      pagination: { limit: MOST_AT_ONCE, offset: 0 },
    };
    for (const block of (await queryRows(request)).data) texts.set(block.sourceUid, writtenTextOf(block));
  }
  return texts;
}
