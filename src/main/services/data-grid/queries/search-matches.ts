import { sql } from "kysely";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { DatabaseAPIError } from "../../../database/database-errors.ts";
import { excludeProjectInternalRows } from "../../../database/queries/exclude-project-internal-rows.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { buildBlockOrder, completeSorts } from "./block-sorts.ts";
import { countRows } from "./count-rows.ts";
import { selectBlockIds } from "./select-block-ids.ts";
import { allOf, isAmong, type MaybeCondition, type SqlCondition } from "./ui-filters.ts";

export interface BlockSearch {
  /** What to look up in the full-text index. */
  readonly expression: string;
  /** What else a block of `block` must be like. */
  readonly scope: MaybeCondition;
}

export interface RankedBlock {
  readonly _id: number;
  /** The lower, the better the match. */
  readonly rank: number;
}

export interface MatchPage {
  readonly ranked: readonly RankedBlock[];
  readonly totalCount: number;
}

interface PageRange {
  readonly limit: number;
  readonly offset: number;
}

/** So many matches are looked at one by one; beyond that, the index has to do the work. */
const FEW_MATCHES = 2000;

/** A page of the matches, the best first unless they are sorted. */
export function findMatches(
  db: QueryConnection,
  search: BlockSearch,
  sorts: readonly UiSort[],
  page: PageRange,
): MatchPage {
  const first = explainFailure("search", () =>
    db.all<RankedBlock>(
      "SELECT rowid AS _id, rank FROM fts_block WHERE fts_block MATCH ? LIMIT ?",
      search.expression,
      FEW_MATCHES + 1,
    ),
  );
  if (first.length <= FEW_MATCHES) return pageOfFew(db, first, search, sorts, page);
  const totalCount = countMatches(db, search);
  const ranked = explainFailure("search", () =>
    sorts.length > 0 ? selectSorted(db, search, totalCount, sorts, page) : selectBest(db, search, page),
  );
  return { ranked, totalCount };
}

function pageOfFew(
  db: QueryConnection,
  matches: readonly RankedBlock[],
  { scope }: BlockSearch,
  sorts: readonly UiSort[],
  { limit, offset }: PageRange,
): MatchPage {
  const ids = matches.map(({ _id }) => _id);
  const condition = allOf([isAmong("block._id", ids), scope, excludeProjectInternalRows()]);
  const order = sorts.length > 0 ? buildBlockOrder(completeSorts(sorts)) : [sql`block._id`];
  const query = sql<{ _id: number }>`
    SELECT block._id FROM block WHERE ${condition} ORDER BY ${sql.join(order)}`;
  const found = inOrder(
    matches,
    explainFailure("search", () => db.all(query.compile(db.compose))),
  );
  if (sorts.length === 0) found.sort((match, other) => match.rank - other.rank);
  return { ranked: found.slice(offset, offset + limit), totalCount: found.length };
}

function selectBest(db: QueryConnection, search: BlockSearch, { limit, offset }: PageRange): RankedBlock[] {
  // With the plus, SQLite itself sorts the matches: FTS5 takes twice as long.
  const query = sql<RankedBlock>`
    SELECT fts_block.rowid AS _id, fts_block.rank FROM fts_block WHERE ${isFound(search)}
    ORDER BY +fts_block.rank, fts_block.rowid LIMIT ${limit} OFFSET ${offset}`;
  return db.all(query.compile(db.compose));
}

function selectSorted(
  db: QueryConnection,
  { expression, scope }: BlockSearch,
  totalCount: number,
  sorts: readonly UiSort[],
  page: PageRange,
): RankedBlock[] {
  const isMatch = sql<never>`block._id IN (SELECT rowid FROM fts_block WHERE fts_block MATCH ${expression})`;
  const condition = allOf([isMatch, scope, excludeProjectInternalRows()]);
  const blocks = { condition, search: condition, index: undefined, orderedBy: [] };
  const ids = selectBlockIds(db, blocks, totalCount, sorts, { ...page, start: undefined });
  const ranks = db.all<RankedBlock>(
    `SELECT rowid AS _id, rank FROM fts_block
     WHERE fts_block MATCH ? AND +rowid IN (SELECT value FROM json_each(?))`,
    expression,
    JSON.stringify(ids),
  );
  return inOrder(
    ranks,
    ids.map((_id) => ({ _id })),
  );
}

function countMatches(db: QueryConnection, search: BlockSearch): number {
  return explainFailure("count", () => countRows(db, "fts_block", isFound(search)));
}

/** For a row of the index. Without the plus, SQLite would search anew for each block of the scope. */
function isFound({ expression, scope }: BlockSearch): MaybeCondition {
  const isMatch: SqlCondition = sql`fts_block MATCH ${expression}`;
  const isInScope = scope && sql<never>`+fts_block.rowid IN (SELECT block._id FROM block WHERE ${scope})`;
  return allOf([isMatch, isInScope, excludeProjectInternalRows(sql.ref("fts_block.rowid"))]);
}

function inOrder(ranked: readonly RankedBlock[], order: readonly { readonly _id: number }[]): RankedBlock[] {
  const byId = new Map(ranked.map((block) => [block._id, block]));
  return order.flatMap(({ _id }) => byId.get(_id) ?? []);
}

function explainFailure<Result>(task: "search" | "count", work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    const code = task === "search" ? "FTS_SEARCH_ERROR" : "FTS_COUNT_ERROR";
    throw new DatabaseAPIError(`FTS5 ${task} failed: ${messageOf(error)}`, code, error);
  }
}
