import { type RawBuilder, sql } from "kysely";
import type { UiSort } from "../../../../../shared/data-grid/ui-records.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { ownTime } from "../../../database/vault/schema/own-time.ts";
import { countRows } from "../../data-grid/queries/count-rows.ts";
import { readSummary } from "../../data-grid/queries/read-summary.ts";
import { selectBlockIds } from "../../data-grid/queries/select-block-ids.ts";
import {
  allOf,
  anyOf,
  isAmong,
  type MaybeCondition,
  type SqlCondition,
} from "../../data-grid/queries/ui-filters.ts";
import { isStillWanted } from "../../data-grid/reader/interruption.ts";
import { explainFailure } from "./explain-failure.ts";
import { isFindable } from "./is-findable.ts";
import { endOfStep, keepEntriesTogether, putNewestFirst, stepOf } from "./order-for-people.ts";
import { findRarePhrase, rankPhrase } from "./phrase-matches.ts";
import type { RankedBlock } from "./text-ranking.ts";

export interface BlockSearch {
  /** What to look up in the full-text index. */
  readonly expression: string;
  /** What else a block of `block` must be like. */
  readonly scope: MaybeCondition;
  /** Between which ids all blocks of the scope lie, which spares the index most others. */
  readonly ids?: { readonly first: number; readonly last: number };
  /** Whether the scope is about nothing but datastores. */
  readonly isByDatastore?: boolean;
  /** Datastores of which nothing is found any more. */
  readonly inDeletion?: readonly number[];
  /**
   * What finds nothing as it was typed is looked for again, whatever the accents, and the finds are ordered as people like
   * to read them. Assistants get exactly what they ask for.
   */
  readonly isForPeople?: boolean;
  /** Whether the words have to stand in the texts, and not only beside them: who speaks, names of files and the like. */
  readonly isInText?: boolean;
  /** Blocks that were found in another way, to be sorted among the matches. */
  readonly others?: readonly number[];
}

export interface MatchPage {
  readonly ranked: readonly RankedBlock[];
  readonly totalCount: number;
  /** Whether nobody has counted them. */
  readonly isEstimated?: boolean;
}

interface FoundBlock {
  readonly _id: number;
  readonly passes: number;
}

export interface PageRange {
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
  if (sorts.length > 0) return findSorted(db, search, rare, sorts, page);
  if (!rare && page.limit === 0) {
    const { totalCount } = explainFailure("count", () => countMatches(db, search));
    return { ranked: [], totalCount };
  }
  if (!rare) return explainFailure("search", () => findBest(db, search, page));
  const best = putNewestFirst(db, rare, search.isForPeople ?? false);
  return { ranked: takePage(db, search, best, page), totalCount: rare.length };
}

function findBest(db: QueryConnection, search: BlockSearch, { limit, offset }: PageRange): MatchPage {
  const end = offset + limit;
  const count = end <= FIRST_MATCHES ? FIRST_MATCHES : Math.ceil(end / MANY_MATCHES) * MANY_MATCHES;
  // Ranked and counted in one pass.
  const query = sql<RankedBlock & { totalCount: number }>`
    WITH matches AS MATERIALIZED (
      SELECT fts_block.rowid AS _id, fts_block.rank FROM fts_block WHERE ${isMatch(search)} AND ${isInScope(search)})
    ${selectNewestOfBest(count, search.isForPeople)}`;
  const best = readSummary(db, query.compile(db.compose));
  return { ranked: takePage(db, search, best, { limit, offset }), totalCount: best[0]?.totalCount ?? 0 };
}

/** Only those that are good enough are worth a look at their times, with all that are equal to the last of them. */
function selectNewestOfBest(count: number, isForPeople = false): RawBuilder<unknown> {
  const best = sql.ref("edges.best");
  const rank = sql.ref("matches.rank");
  return sql`
    SELECT matches._id, matches.rank, (SELECT count(*) FROM matches) AS totalCount FROM (
        SELECT min(rank) AS best, max(rank) AS last FROM (SELECT rank FROM matches ORDER BY rank LIMIT ${count})) AS edges
      CROSS JOIN matches CROSS JOIN block INDEXED BY idx_block_id_ctime ON block._id = matches._id
    WHERE ${rank} <= ${endOfStep(sql.ref("edges.last"), best, isForPeople)}
    ORDER BY ${stepOf(rank, best, isForPeople)}, ${sql.raw(ownTime("block"))} DESC, ${rank}, matches._id LIMIT ${count}`;
}

/** Entries are kept together within each thousand, so that later pages leave the earlier ones as they were. */
function takePage(
  db: QueryConnection,
  { isForPeople }: BlockSearch,
  best: readonly RankedBlock[],
  { limit, offset }: PageRange,
): readonly RankedBlock[] {
  const end = offset + limit;
  if (!isForPeople) return best.slice(offset, end);
  const first = offset - (offset % FIRST_MATCHES);
  const ordered: RankedBlock[] = [];
  for (let start = first; start < Math.min(end, best.length); start += FIRST_MATCHES) {
    ordered.push(...keepEntriesTogether(db, best.slice(start, start + FIRST_MATCHES)));
  }
  return ordered.slice(offset - first, end - first);
}

/** `rare` matches are known already. */
function findSorted(
  db: QueryConnection,
  search: BlockSearch,
  rare: readonly RankedBlock[] | undefined,
  sorts: readonly UiSort[],
  page: PageRange,
): MatchPage {
  const few = rare ? undefined : explainFailure("search", () => findFew(db, search));
  const all = rare ?? few?.filter(({ passes }) => passes);
  const counts = all
    ? { matchCount: few?.length ?? all.length, totalCount: all.length }
    : explainFailure("count", () => countMatches(db, search));
  const totalCount = counts.totalCount + (search.others?.length ?? 0);
  const ranked = explainFailure("search", () => {
    const ids = selectSorted(db, search, all, totalCount, sorts, page);
    const matches = rare ?? rank(db, search, ids, counts.matchCount);
    const ranks = new Map(matches.map((match) => [match._id, match.rank]));
    return ids.map((_id) => ({ _id, rank: ranks.get(_id) ?? 0 }));
  });
  return { ranked, totalCount };
}

/** A page of the sorted blocks that pass the scope, where the index has nothing to look up. */
export function findSortedTexts(
  db: QueryConnection,
  search: Omit<BlockSearch, "expression">,
  sorts: readonly UiSort[],
  page: PageRange,
): MatchPage {
  const condition = orAmong(search.others, allOf([search.scope, isFindable(search)]));
  const totalCount = countRows(db, "block", condition);
  const blocks = { condition, search: condition, isList: false, index: undefined, orderedBy: [] };
  const ids = selectBlockIds(db, blocks, totalCount, sorts, { ...page, start: undefined });
  return { ranked: ids.map((_id) => ({ _id, rank: 0 })), totalCount };
}

function orAmong(ids: readonly number[] = [], condition: MaybeCondition): MaybeCondition {
  return ids.length > 0 ? anyOf([condition, isAmong("block._id", ids)]) : condition;
}

/** A page of some blocks. */
export function sortBlocks(
  db: QueryConnection,
  ids: readonly number[],
  sorts: readonly UiSort[],
  page: PageRange,
): number[] {
  const condition = isAmong("block._id", ids);
  const blocks = { condition, search: condition, isList: true, index: undefined, orderedBy: [] };
  return selectBlockIds(db, blocks, ids.length, sorts, { ...page, start: undefined });
}

/** What the index finds, unless it is much, and whether it passes the scope. */
function findFew(db: QueryConnection, search: BlockSearch): readonly FoundBlock[] | undefined {
  const query = sql<FoundBlock>`
    SELECT fts_block.rowid AS _id, ${isInScope(search)} AS passes FROM fts_block
    WHERE ${isWantedMatch(db, search)} LIMIT ${MANY_MATCHES}`;
  const found = readSummary(db, query.compile(db.compose));
  return found.length < MANY_MATCHES ? found : undefined;
}

/** How many blocks the index finds, and how many of them pass the scope. */
function countMatches(db: QueryConnection, search: BlockSearch): { matchCount: number; totalCount: number } {
  const query = sql<{ matchCount: number; totalCount: number }>`
    SELECT count(*) AS matchCount, total(${isInScope(search)}) AS totalCount FROM fts_block
    WHERE ${isWantedMatch(db, search)}`;
  return readSummary(db, query.compile(db.compose))[0]!;
}

function selectSorted(
  db: QueryConnection,
  search: BlockSearch,
  all: readonly { readonly _id: number }[] | undefined,
  totalCount: number,
  sorts: readonly UiSort[],
  page: PageRange,
): number[] {
  const isFound = sql<never>`block._id IN (SELECT rowid FROM fts_block WHERE ${isWantedMatch(db, search)})`;
  const condition = all
    ? isAmong("block._id", [...idsOf(all), ...(search.others ?? [])])
    : orAmong(search.others, allOf([isFound, search.scope, isFindable(search)]));
  const blocks = { condition, search: condition, isList: true, index: undefined, orderedBy: [] };
  return selectBlockIds(db, blocks, totalCount, sorts, { ...page, start: undefined });
}

function rank(
  db: QueryConnection,
  search: BlockSearch,
  ids: readonly number[],
  matchCount: number,
): readonly RankedBlock[] {
  const query = sql<RankedBlock>`
    SELECT rowid AS _id, rank FROM fts_block
    WHERE ${isWantedMatch(db, search)} AND +rowid IN (SELECT value FROM json_each(${JSON.stringify(ids)}))`;
  return rankPhrase(db, search, ids, matchCount) ?? db.all(query.compile(db.compose));
}

function isMatch({ expression, ids }: BlockSearch): SqlCondition {
  const isBetween = ids ? sql`AND fts_block.rowid BETWEEN ${ids.first} AND ${ids.last}` : sql``;
  return sql`fts_block MATCH ${expression} ${isBetween}`;
}

/** To sort what common words find takes long enough that somebody may type on. */
function isWantedMatch({ raw }: QueryConnection, search: BlockSearch): SqlCondition {
  return sql`${isMatch(search)} AND ${isStillWanted(raw, "fts_block.rowid")}`;
}

/** For a row of the index. */
export function isInScope(search: Omit<BlockSearch, "expression">): MaybeCondition {
  const { scope, isByDatastore } = search;
  // The index spares a look at each block.
  const blocks = isByDatastore ? sql`block INDEXED BY idx_block_datastore` : sql`block`;
  return allOf([
    scope && sql<never>`EXISTS (SELECT 1 FROM ${blocks} WHERE block._id = fts_block.rowid AND ${scope})`,
    isFindable(search, sql.ref("fts_block.rowid")),
  ]);
}

function idsOf(blocks: readonly { readonly _id: number }[]): number[] {
  return blocks.map(({ _id }) => _id);
}
