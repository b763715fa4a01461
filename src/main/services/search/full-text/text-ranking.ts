import { sql } from "kysely";
import { compose, patternOf } from "../../../../../shared/search/search-term.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { searchedText } from "../../../database/vault/schema/searched-text.ts";
import { isAmong, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";

export interface RankedBlock {
  readonly _id: number;
  /** The lower, the better the match. */
  readonly rank: number;
}

export interface CountedText {
  readonly _id: number;
  readonly sizes: Uint8Array;
  readonly isInScope: number;
  /** How often the text holds each of the terms. */
  readonly counts: readonly number[];
}

interface StoredText extends Omit<CountedText, "counts"> {
  readonly content: string;
  readonly property_text: string;
}

/** The record of FTS5 that holds how many rows the index has, and how many tokens in each column. */
const TOTALS_RECORD = 1;
// The constants of FTS5's own ranking.
const SATURATION = 1.2;
const LENGTH_WEIGHT = 0.75;
const LOWEST_WEIGHT = 1e-6;

/** Those of the blocks that hold one of the terms at least. */
export function countInTexts(
  db: QueryConnection,
  ids: readonly number[],
  terms: readonly string[],
  scope?: MaybeCondition,
): CountedText[] {
  const query = sql<StoredText>`
    SELECT block._id, ${sql.raw(searchedText("block"))} AS content, property_text, sz AS sizes, ${scope ?? sql`1`} AS isInScope
    FROM block JOIN fts_block_docsize ON fts_block_docsize.id = block._id
    WHERE ${isAmong("block._id", ids)}`;
  const { sql: statement, parameters } = query.compile(db.compose);
  const patterns = terms.map(patternOf);
  const found: CountedText[] = [];
  // One after the other, as a text may be long.
  for (const block of db.raw.prepare<unknown[], StoredText>(statement).iterate(...parameters)) {
    const { content, property_text: propertyText, ...facts } = block;
    // No phrase goes on from one property to the next.
    const texts = [content, ...propertyText.split("\n")].map(compose);
    const counts = patterns.map((pattern) =>
      texts.reduce((count, text) => count + (text.match(pattern)?.length ?? 0), 0),
    );
    if (counts.some(Boolean)) found.push({ ...facts, counts });
  }
  return found;
}

/**
 * Ranks as FTS5 does (BM25): by how often the terms stand in a block, how long that is, and how rare each term is.
 * `matchCounts` says how many blocks hold each of them.
 */
export function rankCounted(
  db: QueryConnection,
  found: readonly CountedText[],
  matchCounts: readonly number[],
): RankedBlock[] {
  const { rowCount, averageSize } = readTotals(db);
  const weights = matchCounts.map((matchCount) => {
    const rarity = Math.log((rowCount - matchCount + 0.5) / (matchCount + 0.5));
    return rarity > 0 ? rarity : LOWEST_WEIGHT;
  });
  return found
    .map(({ _id, counts, sizes }) => {
      const length = 1 - LENGTH_WEIGHT + (LENGTH_WEIGHT * sumOf(readNumbers(sizes))) / averageSize;
      const rank = counts.map(
        (count, index) => -weights[index]! * ((count * (SATURATION + 1)) / (count + SATURATION * length)),
      );
      return { _id, rank: sumOf(rank) };
    })
    .toSorted((one, other) => one.rank - other.rank || one._id - other._id);
}

export function readTotals(db: QueryConnection): { rowCount: number; averageSize: number } {
  const totals = db.get<{ block: Uint8Array }>(
    "SELECT block FROM fts_block_data WHERE id = ?",
    TOTALS_RECORD,
  );
  const [rowCount = 0, ...sizes] = readNumbers(totals!.block);
  return { rowCount, averageSize: sumOf(sizes) / rowCount || 1 };
}

/** SQLite's numbers of variable length: seven bits in each byte, the eighth says that more follow. */
function readNumbers(bytes: Uint8Array): number[] {
  const numbers: number[] = [];
  let number = 0;
  for (const byte of bytes) {
    number = number * 128 + (byte & 127);
    if (byte >= 128) continue;
    numbers.push(number);
    number = 0;
  }
  return numbers;
}

function sumOf(numbers: readonly number[]): number {
  return numbers.reduce((sum, number) => sum + number, 0);
}
