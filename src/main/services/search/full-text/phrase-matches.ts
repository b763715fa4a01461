import { sql } from "kysely";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { quoteFtsText } from "../../../database/queries/quote-fts-text.ts";
import { allOf, isAmong } from "../../data-grid/queries/ui-filters.ts";
import { isFindable } from "./is-findable.ts";
import type { BlockSearch, RankedBlock } from "./search-matches.ts";

interface FoundText {
  readonly _id: number;
  readonly content: string;
  readonly property_text: string;
  readonly sizes: Uint8Array;
  readonly isInScope: number;
}

interface FoundPhrase extends Pick<FoundText, "_id" | "sizes" | "isInScope"> {
  readonly count: number;
}

/** To read the texts of more blocks would take longer than to let the index rank them. */
const MANY_CANDIDATES = 2000;
const PIECE_LENGTH = 3;
const PIECES_LOOKED_UP = 4;
/** How far it is to this match of a piece tells how rare the piece is. */
const RARITY_SAMPLE = 1000;

/** The record of FTS5 that holds how many rows the index has, and how many tokens in each column. */
const TOTALS_RECORD = 1;
// The constants of FTS5's own ranking.
const SATURATION = 1.2;
const LENGTH_WEIGHT = 0.75;
const LOWEST_WEIGHT = 1e-6;

/**
 * All matches of a search for one phrase, the best first; nothing where they may be many. FTS5 would go twice through
 * the long lists of all pieces of the phrase. The rarest of them lead to few blocks, whose texts tell the rest.
 */
export function findRarePhrase(db: QueryConnection, search: BlockSearch): RankedBlock[] | undefined {
  const phrase = readPhrase(search);
  if (!phrase || phrase.length === PIECE_LENGTH) return undefined;
  const candidates = findCandidates(db, phrase);
  if (candidates.length === MANY_CANDIDATES) return undefined;
  const found = countInTexts(readTexts(db, search, candidates), phrase);
  return rankFound(
    db,
    found.filter(({ isInScope }) => isInScope),
    found.length,
  );
}

/** The ranks of some of the matches, all of which are counted, of a search for one phrase; nothing for others. */
export function rankPhrase(
  db: QueryConnection,
  search: BlockSearch,
  ids: readonly number[],
  matchCount: number,
): RankedBlock[] | undefined {
  const phrase = readPhrase(search);
  if (!phrase) return undefined;
  return rankFound(db, countInTexts(readTexts(db, search, ids), phrase), matchCount);
}

/** Beyond ASCII, FTS5 has its own idea of what a small letter is. */
function readPhrase({ expression }: BlockSearch): string | undefined {
  return /^"([ !#-~]{3,})"$/.exec(expression)?.[1];
}

/** The blocks in which the rarest pieces of the phrase stand close together. */
function findCandidates(db: QueryConnection, phrase: string): number[] {
  const starts = Array.from({ length: phrase.length - PIECE_LENGTH + 1 }, (_, index) => index);
  const pieces = new Set(starts.map((start) => phrase.slice(start, start + PIECE_LENGTH).toLowerCase()));
  const find = db.raw
    .prepare<unknown[], number>("SELECT rowid FROM fts_block WHERE fts_block MATCH ? LIMIT ? OFFSET ?")
    .pluck();
  const rarest = [...pieces]
    .map((piece) => quoteFtsText(piece))
    .map((piece) => ({ piece, reach: find.get(piece, 1, RARITY_SAMPLE) ?? Number.MAX_SAFE_INTEGER }))
    .toSorted((one, other) => other.reach - one.reach)
    .slice(0, PIECES_LOOKED_UP)
    .map(({ piece }) => piece);
  return find.all(`NEAR(${rarest.join(" ")}, ${phrase.length - PIECE_LENGTH - 1})`, MANY_CANDIDATES, 0);
}

/** One after the other, as a text may be long. */
function readTexts(db: QueryConnection, search: BlockSearch, ids: readonly number[]): Iterable<FoundText> {
  const query = sql<FoundText>`
    SELECT block._id, content, property_text, sz AS sizes,
      ${allOf([search.scope, isFindable(search)])} AS isInScope
    FROM block JOIN fts_block_docsize ON fts_block_docsize.id = block._id
    WHERE ${isAmong("block._id", ids)}`;
  const { sql: statement, parameters } = query.compile(db.compose);
  return db.raw.prepare<unknown[], FoundText>(statement).iterate(...parameters);
}

/** The blocks that hold the phrase, and how often. */
function countInTexts(blocks: Iterable<FoundText>, phrase: string): FoundPhrase[] {
  // Looking ahead finds places that overlap.
  const start = new RegExp(`(?=${phrase.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")})`, "giu");
  // The index passes over zero characters.
  const countIn = (text: string) => text.replaceAll("\0", "").match(start)?.length ?? 0;
  const found: FoundPhrase[] = [];
  for (const { content, property_text, ...block } of blocks) {
    const count = countIn(content) + countIn(property_text);
    if (count > 0) found.push({ ...block, count });
  }
  return found;
}

/** Ranks as FTS5 does (BM25): by how often the phrase stands in a block, how long that is, and how rare the phrase. */
function rankFound(db: QueryConnection, found: readonly FoundPhrase[], matchCount: number): RankedBlock[] {
  const totals = db.get<{ block: Uint8Array }>(
    "SELECT block FROM fts_block_data WHERE id = ?",
    TOTALS_RECORD,
  );
  const [rowCount = 0, ...totalSizes] = readNumbers(totals!.block);
  const averageSize = sumOf(totalSizes) / rowCount;
  const rarity = Math.log((rowCount - matchCount + 0.5) / (matchCount + 0.5));
  const weight = rarity > 0 ? rarity : LOWEST_WEIGHT;
  return found
    .map(({ _id, count, sizes }) => {
      const length = 1 - LENGTH_WEIGHT + (LENGTH_WEIGHT * sumOf(readNumbers(sizes))) / averageSize;
      return { _id, rank: -weight * ((count * (SATURATION + 1)) / (count + SATURATION * length)) };
    })
    .toSorted((one, other) => one.rank - other.rank || one._id - other._id);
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
