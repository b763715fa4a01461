import { sql } from "kysely";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { DatabaseAPIError } from "../../../database/database-errors.ts";
import { excludeProjectInternalRows } from "../../../database/queries/exclude-project-internal-rows.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { countRows } from "./count-rows.ts";
import { findRarePhrase } from "./rare-phrase-matches.ts";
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

/** Of fewer matches a list is made before they are sorted. */
const MANY_MATCHES = 50_000;
/** So many of the best are ranked for the first pages, since a look at the next page would rank all matches anew. */
const FIRST_MATCHES = 1000;

/** A page of the matches, the best first unless they are sorted. */
export function findMatches(
  db: QueryConnection,
  search: BlockSearch,
  sorts: readonly UiSort[],
  page: PageRange,
): MatchPage {
  const rare = explainFailure("search", () => findRarePhrase(db, search));
  if (sorts.length === 0) {
    if (!rare) return explainFailure("search", () => findBest(db, search, page));
    return { ranked: rare.slice(page.offset, page.offset + page.limit), totalCount: rare.length };
  }
  const all = rare ?? explainFailure("search", () => findFew(db, search));
  const totalCount = all?.length ?? countMatches(db, search);
  const ranked = explainFailure("search", () => selectSorted(db, search, all, totalCount, sorts, page));
  return { ranked, totalCount };
}

function findBest(db: QueryConnection, search: BlockSearch, { limit, offset }: PageRange): MatchPage {
  const end = offset + limit;
  const count = end <= FIRST_MATCHES ? FIRST_MATCHES : Math.ceil(end / MANY_MATCHES) * MANY_MATCHES;
  // Ranked and counted in one pass.
  const query = sql<RankedBlock & { totalCount: number }>`
    WITH matches AS MATERIALIZED (
      SELECT fts_block.rowid AS _id, fts_block.rank FROM fts_block WHERE ${isFound(search)})
    SELECT *, (SELECT count(*) FROM matches) AS totalCount FROM matches ORDER BY rank, _id LIMIT ${count}`;
  const best = readSummary(db, query.compile(db.compose));
  return { ranked: best.slice(offset, end), totalCount: best[0]?.totalCount ?? 0 };
}

/** All matches, unless there are many. */
function findFew(db: QueryConnection, search: BlockSearch): readonly RankedBlock[] | undefined {
  const query = sql<RankedBlock>`
    SELECT fts_block.rowid AS _id, fts_block.rank FROM fts_block WHERE ${isFound(search)} LIMIT ${MANY_MATCHES}`;
  const matches = readSummary(db, query.compile(db.compose));
  return matches.length < MANY_MATCHES ? matches : undefined;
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

/** For a row of the index. */
function isFound({ expression, scope, isByDatastore }: BlockSearch): MaybeCondition {
  const isMatch: SqlCondition = sql`fts_block MATCH ${expression}`;
  // The index spares a look at each block.
  const blocks = isByDatastore ? sql`block INDEXED BY idx_block_datastore` : sql`block`;
  const isInScope =
    scope && sql<never>`EXISTS (SELECT 1 FROM ${blocks} WHERE block._id = fts_block.rowid AND ${scope})`;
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
