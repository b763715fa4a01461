import { sql } from "kysely";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { DatabaseAPIError } from "../../../database/database-errors.ts";
import { excludeProjectInternalRows } from "../../../database/queries/exclude-project-internal-rows.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { countRows } from "./count-rows.ts";
import { readSummary } from "./read-summary.ts";
import { selectBlockIds } from "./select-block-ids.ts";
import { allOf, isAmong, type MaybeCondition, type SqlCondition } from "./ui-filters.ts";

export interface BlockSearch {
  /** What to look up in the full-text index. */
  readonly expression: string;
  /** What else a block of `block` must be like. */
  readonly scope: MaybeCondition;
  /** Whether the scope is about nothing but datastores. */
  readonly isByDatastore?: boolean;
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

/** Fewer matches are ranked all at once; with more, the index has to do more of the work. */
const MANY_MATCHES = 50_000;
/** So many of the best are ranked at once, since a look at the next page would rank all matches anew. */
const BEST_MATCHES = 1000;

/** A page of the matches, the best first unless they are sorted. */
export function findMatches(
  db: QueryConnection,
  search: BlockSearch,
  sorts: readonly UiSort[],
  page: PageRange,
): MatchPage {
  const all = explainFailure("search", () => findFew(db, search));
  const totalCount = all?.length ?? countMatches(db, search);
  const end = page.offset + page.limit;
  const ranked = explainFailure("search", () =>
    sorts.length > 0
      ? selectSorted(db, search, all, totalCount, sorts, page)
      : (all ?? selectBest(db, search, end)).slice(page.offset, end),
  );
  return { ranked, totalCount };
}

/** All matches, the best first; nothing where there are many. */
function findFew(
  db: QueryConnection,
  { expression, scope, isByDatastore }: BlockSearch,
): readonly RankedBlock[] | undefined {
  // Without the MATERIALIZED, SQLite ranks all matches, however many.
  const query = sql<RankedBlock>`
    WITH matches AS MATERIALIZED (
      SELECT fts_block.rowid AS _id, fts_block.rank FROM fts_block
      WHERE ${isFound({ expression, scope: undefined })} LIMIT ${MANY_MATCHES})
    SELECT * FROM matches ORDER BY rank, _id`;
  const matches = readSummary(db, query.compile(db.compose));
  if (matches.length === MANY_MATCHES) return undefined;
  if (!scope) return matches;
  const isInScope = allOf([isAmong("block._id", idsOf(matches)), scope]);
  // The index spares a look at each block.
  const blocks = isByDatastore ? sql`block INDEXED BY idx_block_datastore` : sql`block`;
  const inScope = sql<{ _id: number }>`SELECT block._id FROM ${blocks} WHERE ${isInScope}`;
  const ids = new Set(idsOf(readSummary(db, inScope.compile(db.compose))));
  return matches.filter(({ _id }) => ids.has(_id));
}

function selectBest(db: QueryConnection, search: BlockSearch, count: number): readonly RankedBlock[] {
  // With the plus, SQLite itself sorts the matches: FTS5 takes twice as long.
  const query = sql<RankedBlock>`
    SELECT fts_block.rowid AS _id, fts_block.rank FROM fts_block WHERE ${isFound(search)}
    ORDER BY +fts_block.rank, fts_block.rowid LIMIT ${Math.ceil(count / BEST_MATCHES) * BEST_MATCHES}`;
  return readSummary(db, query.compile(db.compose));
}

/** `all` matches are known unless there are many. */
function selectSorted(
  db: QueryConnection,
  { expression, scope }: BlockSearch,
  all: readonly RankedBlock[] | undefined,
  totalCount: number,
  sorts: readonly UiSort[],
  page: PageRange,
): RankedBlock[] {
  const isMatch = sql<never>`block._id IN (SELECT rowid FROM fts_block WHERE fts_block MATCH ${expression})`;
  const condition = all
    ? isAmong("block._id", idsOf(all))
    : allOf([isMatch, scope, excludeProjectInternalRows()]);
  const blocks = { condition, search: condition, isList: true, index: undefined, orderedBy: [] };
  const ids = selectBlockIds(db, blocks, totalCount, sorts, { ...page, start: undefined });
  const ranked = new Map((all ?? rank(db, expression, ids)).map((match) => [match._id, match]));
  return ids.flatMap((id) => ranked.get(id) ?? []);
}

function rank(db: QueryConnection, expression: string, ids: readonly number[]): RankedBlock[] {
  return db.all<RankedBlock>(
    `SELECT rowid AS _id, rank FROM fts_block
     WHERE fts_block MATCH ? AND +rowid IN (SELECT value FROM json_each(?))`,
    expression,
    JSON.stringify(ids),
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

function idsOf(blocks: readonly { readonly _id: number }[]): number[] {
  return blocks.map(({ _id }) => _id);
}

function explainFailure<Result>(task: "search" | "count", work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    const code = task === "search" ? "FTS_SEARCH_ERROR" : "FTS_COUNT_ERROR";
    throw new DatabaseAPIError(`FTS5 ${task} failed: ${messageOf(error)}`, code, error);
  }
}
