import { sql } from "kysely";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { type BlockScope, countBlocks } from "../../data-grid/queries/block-filters.ts";
import { selectBlockIds } from "../../data-grid/queries/select-block-ids.ts";
import { HAS_WORDS, isNoTablePart } from "../../search/full-text/is-findable.ts";

interface PageRange {
  readonly limit: number;
  readonly offset: number;
}

/**
 * A page of the blocks in which there is something to read. A table is one of them, but not its rows and cells. Texts are
 * looked at only up to the end of the page: to pass over them in the query itself, SQLite would mostly read all.
 */
export function listTexts(
  db: QueryConnection,
  scope: BlockScope,
  sort: UiSort,
  { limit, offset }: PageRange,
): number[] {
  const total = countBlocks(db, scope);
  const end = offset + limit;
  const found: number[] = [];
  for (let start = 0, size = end; found.length < end && start < total; start += size, size *= 2) {
    const page = { limit: size, offset: start, start: undefined };
    found.push(...withText(db, selectBlockIds(db, scope, total, [sort], page)));
  }
  return found.slice(offset, end);
}

function withText(db: QueryConnection, blockIds: readonly number[]): number[] {
  const query = sql<{ _id: number }>`
    SELECT block._id FROM json_each(${JSON.stringify(blockIds)}) AS wanted
      CROSS JOIN block ON block._id = wanted.value
    WHERE ${isNoTablePart()} AND ${HAS_WORDS} ORDER BY wanted.key`;
  return db.all(query.compile(db.compose)).map(({ _id }) => _id);
}
