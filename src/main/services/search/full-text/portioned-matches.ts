import { type RawBuilder, sql } from "kysely";
import { isIndexed } from "../../../../../shared/search/search-term.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readSummary } from "../../data-grid/queries/read-summary.ts";
import { allOf, type SqlCondition } from "../../data-grid/queries/ui-filters.ts";
import { isFindable } from "./is-findable.ts";
import { keepEntriesTogether, putNewestFirst } from "./order-for-people.ts";
import { type BlockSearch, isInScope, type MatchPage, type PageRange } from "./search-matches.ts";
import { toExpression } from "./search-plan.ts";
import { listWords, type SearchTree, wantedTermsOf } from "./search-tree.ts";
import { findRarestPiece, type Piece } from "./term-pieces.ts";
import { countInTexts, type RankedBlock, rankCounted, readTotals } from "./text-ranking.ts";

/** So many texts are read and ranked within a few hundredths of a second. */
const PORTION = 2000;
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
  const read = (wanted: string | undefined, before: number) => readPortion(db, search, wanted, before);
  const end = (db.get<{ id: number | null }>("SELECT max(_id) AS id FROM block")!.id ?? 0) + 1;
  const matches = new RankedMatches(db, search, words);

  let portion = read(expression, end);
  const hasMany = portion.length === PORTION;
  const near = hasMany && nearEachOther(pieces, words);
  if (near) matches.add(read(near, end));
  matches.add(portion);
  while (portion.length === PORTION && matches.ranked.length <= offset + limit) {
    portion = read(expression, portion.at(-1)!);
    matches.add(portion);
  }
  const { ranked } = matches;
  const isComplete = portion.length < PORTION;
  const estimate = () => Math.round(matches.hitRate * estimateFinds(db, search, expression, portion, end));
  return {
    ranked: ranked.slice(offset, offset + limit),
    totalCount: isComplete ? ranked.length : Math.max(ranked.length + 1, estimate()),
    isEstimated: !isComplete,
  };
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
    const ordered = this.#isForPeople
      ? keepEntriesTogether(this.#db, putNewestFirst(this.#db, ranked))
      : ranked;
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
  latest: readonly number[],
  end: number,
): number {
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

/** The latest finds before this id. */
function readPortion(
  db: QueryConnection,
  search: PortionedSearch,
  expression: string | undefined,
  before: number,
): number[] {
  const select = expression ? selectIndexed(search, expression, before) : selectTexts(search, before);
  const query = sql<{ _id: number }>`${select} ORDER BY _id DESC LIMIT ${PORTION}`;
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
