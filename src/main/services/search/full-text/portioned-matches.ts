import { type RawBuilder, sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readSummary } from "../../data-grid/queries/read-summary.ts";
import { allOf, type SqlCondition } from "../../data-grid/queries/ui-filters.ts";
import { isFindable } from "./is-findable.ts";
import { type BlockSearch, isInScope, type MatchPage, type PageRange } from "./search-matches.ts";
import { toExpression } from "./search-plan.ts";
import { isIndexed } from "./search-term.ts";
import { type SearchTree, wantedTermsOf } from "./search-tree.ts";
import { findRarestPieces, type Piece } from "./term-pieces.ts";
import { countInTexts, type RankedBlock, rankCounted, readTotals } from "./text-ranking.ts";

/** So many texts are read and ranked within a few hundredths of a second. */
const PORTION = 2000;
/** Of so many, more or less, the index ranks all without a wait. */
const MANY_ENTRIES = 500_000;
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
export function hasCommonWords(db: QueryConnection, tree: SearchTree): boolean {
  if (readTotals(db).rowCount < MANY_ENTRIES / 4) return false;
  const terms = wantedTermsOf(tree).filter(isIndexed);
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
  const terms = wantedTermsOf(search.tree);
  const lookedUp = isListOfWords(search.indexed) ? wantedTermsOf(search.indexed) : [];
  const pieces = lookedUp.length > 0 ? lookedUp.map((term) => findRarestPiece(db, term)) : undefined;
  const expression = pieces ? joinPieces(pieces) : search.indexed && toExpression(search.indexed);
  const lastId = db.get<{ id: number | null }>("SELECT max(_id) AS id FROM block")!.id ?? 0;
  const frequencies = terms.map((term) =>
    isIndexed(term) ? findRarestPiece(db, term).frequency : readTotals(db).rowCount * SHARE_OF_SHORT_WORDS,
  );
  const ranked: RankedBlock[] = [];
  const known = new Set<number>();
  const add = (ids: readonly number[]) => {
    const fresh = ids.filter((id) => !known.has(id));
    const counted = countInTexts(db, fresh, terms);
    // A piece may stand in other words too.
    const found = pieces
      ? counted.filter(({ counts }) =>
          terms.every((term, index) => counts[index] || !lookedUp.includes(term)),
        )
      : counted;
    for (const match of rankCounted(db, found, frequencies)) {
      known.add(match._id);
      ranked.push(match);
    }
  };

  let portion = readPortion(db, search, expression, lastId + 1);
  if (portion.length === PORTION && pieces && pieces.length > 1) {
    add(readPortion(db, search, nearEachOther(pieces, terms), lastId + 1));
  }
  add(portion);
  while (portion.length === PORTION && ranked.length <= offset + limit) {
    portion = readPortion(db, search, expression, portion.at(-1)!);
    add(portion);
  }
  const isComplete = portion.length < PORTION;
  const shareSeen = (lastId + 1 - (portion.at(-1) ?? 0)) / lastId;
  const totalCount = isComplete ? ranked.length : Math.round(ranked.length / shareSeen) + 1;
  return { ranked: ranked.slice(offset, offset + limit), totalCount };
}

function isListOfWords(tree: SearchTree | undefined): tree is SearchTree {
  return tree?.kind === "term" || (tree?.kind === "all" && tree.parts.every(({ kind }) => kind === "term"));
}

function findRarestPiece(db: QueryConnection, term: string): Piece {
  return findRarestPieces(db, term, 1)[0]!;
}

/** The rarest first: it tells the index where to look for the others. */
function joinPieces(pieces: readonly Piece[]): string {
  return pieces
    .toSorted((one, other) => one.frequency - other.frequency)
    .map(({ expression }) => expression)
    .join(" ");
}

function nearEachOther(pieces: readonly Piece[], terms: readonly string[]): string {
  return `NEAR(${joinPieces(pieces)}, ${Math.round(terms.join(" ").length * SLACK)})`;
}

/** The latest matches before this id. */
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
  const condition = allOf([isBefore, isFindable(search), search.scope]);
  return sql`SELECT block._id FROM block WHERE ${condition}`;
}
