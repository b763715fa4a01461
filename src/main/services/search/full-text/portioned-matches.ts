import { type RawBuilder, sql } from "kysely";
import { isIndexed } from "../../../../../shared/search/search-term.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { ownTime } from "../../../database/vault/schema/own-time.ts";
import { readSummary } from "../../data-grid/queries/read-summary.ts";
import { allOf, isAmong, type SqlCondition } from "../../data-grid/queries/ui-filters.ts";
import { isFindable } from "./is-findable.ts";
import { keepEntriesTogether, putNewestFirst } from "./order-for-people.ts";
import { type BlockSearch, isInScope, type MatchPage, type PageRange } from "./search-matches.ts";
import { toExpression } from "./search-plan.ts";
import { listWords, type SearchTree, wantedTermsOf } from "./search-tree.ts";
import { findRarestPiece, type Piece } from "./term-pieces.ts";
import { countInTexts, type RankedBlock, rankCounted, readTotals } from "./text-ranking.ts";

/** So many texts are read and ranked within a few hundredths of a second. */
const PORTION = 2000;
/** Of so many portions, the newest blocks are looked at first. */
const PORTIONS_LISTED = 10;
/** Of these, enough hold a very common word for the first pages. */
const NEWEST = 500;
/** Of so many, more or less, the index ranks all without a wait. */
const MANY_ENTRIES = 500_000;
const MANY_LETTERS = 200;
/** What a half-remembered sentence may have between its words. */
const SLACK = 1.5;
/** How many blocks hold a short word is not known beforehand. */
const SHARE_OF_SHORT_WORDS = 0.05;

export interface PortionedSearch extends Omit<BlockSearch, "expression"> {
  readonly tree: SearchTree;
  /** What the index looks up. Without it, all texts are looked through. */
  readonly indexed?: SearchTree | undefined;
  /** Whether to look at no more than necessary, since it takes long to find the blocks. */
  readonly isLong?: boolean;
}

/** Whether the index would have to go through long lists, which it does twice to rank what it finds. */
export function takesLongToRank(db: QueryConnection, tree: SearchTree): boolean {
  if (readTotals(db).rowCount < MANY_ENTRIES / 4) return false;
  const terms = wantedTermsOf(tree).filter(isIndexed);
  // Each letter of several phrases has a list of its own.
  if (terms.length > 1 && terms.join("").length > MANY_LETTERS) return true;
  return terms.reduce((sum, term) => sum + findRarestPiece(db, term).frequency, 0) > MANY_ENTRIES;
}

/**
 * A page of the matches of a search that may have very many. Where it has, those come first that hold the words close
 * together, then the latest blocks, portion by portion, each with its best matches first; and nobody counts the rest.
 */
export function findInPortions(
  db: QueryConnection,
  search: PortionedSearch,
  { limit, offset }: PageRange,
): MatchPage {
  const words = listWords(search.indexed);
  const pieces = words.map((word) => findRarestPiece(db, word));
  const expression = words.length > 0 ? joinPieces(pieces) : search.indexed && toExpression(search.indexed);
  const end = (db.get<{ id: number | null }>("SELECT max(_id) AS id FROM block")!.id ?? 0) + 1;
  const matches = new RankedMatches(db, search, words);

  let isComplete = true;
  for (const portion of listPortions(db, search, expression, end)) {
    const isFull = portion.length === PORTION;
    if (isFull && matches.isEmpty) {
      const near = nearEachOther(pieces, words);
      if (near) matches.add(readIds(db, search, near, end, PORTION));
      // What was brought in last may have been written long ago. Common words are in the newest texts as well.
      if (search.isLong && words.length > 0) matches.add(readNewest(db, search));
    }
    matches.add(portion);
    isComplete = !isFull || matches.ranked.length <= offset + limit;
    if (!isComplete) break;
  }
  const { ranked } = matches;
  const estimate = () => Math.round(matches.hitRate * estimateFinds(db, search, expression, end));
  return {
    ranked: ranked.slice(offset, offset + limit),
    totalCount: isComplete ? ranked.length : Math.max(ranked.length + 1, estimate()),
    isEstimated: !isComplete,
  };
}

/** The blocks that may match, the latest first. */
function* listPortions(
  db: QueryConnection,
  search: PortionedSearch,
  expression: string | undefined,
  end: number,
): Generator<readonly number[]> {
  const length = search.isLong ? PORTION : PORTION * PORTIONS_LISTED;
  let ids: readonly number[];
  for (let before = end; ; before = ids.at(-1)!) {
    ids = readIds(db, search, expression, before, length);
    // What was brought in last may have been written long ago.
    const ordered = search.isLong ? ids : sortByTime(db, ids);
    for (let start = 0; start < ids.length; start += PORTION) yield ordered.slice(start, start + PORTION);
    if (ids.length < length) return;
  }
}

function readNewest(db: QueryConnection, search: PortionedSearch): number[] {
  const query = sql<{ _id: number }>`
    SELECT block._id FROM
      (SELECT _id FROM block INDEXED BY idx_block_ctime ORDER BY ctime DESC LIMIT ${PORTION}) AS newest
      CROSS JOIN block ON block._id = newest._id
    WHERE ${allOf([isFindable(search), search.scope])} LIMIT ${NEWEST}`;
  return readSummary(db, query.compile(db.compose)).map(({ _id }) => _id);
}

function sortByTime(db: QueryConnection, ids: readonly number[]): number[] {
  const query = sql<{ _id: number }>`
    SELECT _id FROM block INDEXED BY idx_block_id_ctime WHERE ${isAmong("block._id", ids)}
    ORDER BY ${sql.raw(ownTime("block"))} DESC, _id DESC`;
  return db.all(query.compile(db.compose)).map(({ _id }) => _id);
}

/** Gathers matches, each portion ranked by its texts. */
class RankedMatches {
  readonly ranked: RankedBlock[] = [];
  readonly #db: QueryConnection;
  readonly #isForPeople: boolean;
  readonly #terms: readonly string[];
  readonly #frequencies: readonly number[];
  readonly #required: readonly number[];
  readonly #seen = new Set<number>();

  /** Of the required terms the index has only found pieces, which may stand in other words too. */
  constructor(
    db: QueryConnection,
    { tree, isForPeople = false }: PortionedSearch,
    required: readonly string[],
  ) {
    const terms = wantedTermsOf(tree);
    this.#isForPeople = isForPeople;
    this.#db = db;
    this.#terms = terms;
    this.#required = required.map((term) => terms.indexOf(term));
    const { rowCount } = readTotals(db);
    this.#frequencies = terms.map((term) =>
      isIndexed(term) ? findRarestPiece(db, term).frequency : rowCount * SHARE_OF_SHORT_WORDS,
    );
  }

  /** Whether nothing was looked at yet. */
  get isEmpty(): boolean {
    return this.#seen.size === 0;
  }

  /** How many of the blocks that were looked at match. */
  get hitRate(): number {
    return this.ranked.length / this.#seen.size;
  }

  add(ids: readonly number[]): void {
    const fresh = ids.filter((id) => !this.#seen.has(id));
    for (const id of fresh) this.#seen.add(id);
    const found = countInTexts(this.#db, fresh, this.#terms).filter(({ counts }) =>
      this.#required.every((index) => counts[index]),
    );
    const ranked = rankCounted(this.#db, found, this.#frequencies);
    const newestFirst = putNewestFirst(this.#db, ranked, this.#isForPeople);
    const ordered = this.#isForPeople ? keepEntriesTogether(this.#db, newestFirst) : newestFirst;
    for (const match of ordered) {
      this.ranked.push(match);
    }
  }
}

/** From how close together the finds are among the latest blocks and, where that is quick to tell, the oldest. */
function estimateFinds(
  db: QueryConnection,
  search: PortionedSearch,
  expression: string | undefined,
  end: number,
): number {
  const latest = readIds(db, search, expression, end, PORTION);
  const densities = [latest.length / (end - latest.at(-1)!)];
  if (expression) {
    const select = selectIndexed(search, expression, end);
    const query = sql<{ _id: number }>`${select} ORDER BY _id LIMIT ${PORTION}`;
    const oldest = readSummary(db, query.compile(db.compose));
    densities.push(oldest.length / oldest.at(-1)!._id);
  }
  return (end * densities.reduce((sum, density) => sum + density, 0)) / densities.length;
}

/** The rarest first: it tells the index where to look for the others. */
function joinPieces(pieces: readonly Piece[]): string {
  return pieces
    .toSorted((one, other) => one.frequency - other.frequency)
    .map(({ expression }) => expression)
    .join(" AND ");
}

/** Nothing for less than two pieces. FTS5 takes no alternatives here. */
function nearEachOther(pieces: readonly Piece[], words: readonly string[]): string | undefined {
  const expressions = pieces.map(({ expression }) => expression).filter((piece) => !piece.startsWith("("));
  if (expressions.length < 2) return undefined;
  return `NEAR(${expressions.join(" ")}, ${Math.round(words.join(" ").length * SLACK)})`;
}

/** Finds before this id, those with the highest ids first. */
function readIds(
  db: QueryConnection,
  search: PortionedSearch,
  expression: string | undefined,
  before: number,
  limit: number,
): number[] {
  const select = expression ? selectIndexed(search, expression, before) : selectTexts(search, before);
  const query = sql<{ _id: number }>`${select} ORDER BY _id DESC LIMIT ${limit}`;
  return readSummary(db, query.compile(db.compose)).map(({ _id }) => _id);
}

function selectIndexed(search: PortionedSearch, expression: string, before: number): RawBuilder<unknown> {
  const condition = allOf([isInScope(search), sql`fts_block.rowid < ${before}`]);
  return sql`SELECT fts_block.rowid AS _id FROM fts_block WHERE fts_block MATCH ${expression} AND ${condition}`;
}

function selectTexts(search: PortionedSearch, before: number): RawBuilder<unknown> {
  const isBefore: SqlCondition = sql`block._id < ${before}`;
  return sql`SELECT block._id FROM block WHERE ${allOf([isBefore, isFindable(search), search.scope])}`;
}
