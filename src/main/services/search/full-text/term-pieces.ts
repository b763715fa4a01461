import { formsOf } from "../../../../../shared/search/search-term.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { quoteFtsText } from "../../../database/queries/quote-fts-text.ts";
import { readTotals } from "./text-ranking.ts";

export interface Piece {
  /** Quoted for FTS5. */
  readonly expression: string;
  /** About how many blocks hold it. */
  readonly frequency: number;
}

const PIECE_LENGTH = 3;
/** How far it is to this match of a piece tells how rare the piece is. */
const RARITY_SAMPLE = 1000;
/** Of a long text, so many pieces from all over it tell enough. */
const MOST_PIECES = 100;

/** The three letters of a text, anywhere in it, that the fewest blocks hold. The text has at least as many. */
export function findRarestPieces(db: QueryConnection, text: string, count: number): Piece[] {
  const letters = [...text];
  const starts = letters.length - PIECE_LENGTH + 1;
  const step = Math.max(1, starts / MOST_PIECES);
  const pieces = new Set<string>();
  for (let start = 0; start < starts; start += step) {
    const piece = letters.slice(Math.floor(start), Math.floor(start) + PIECE_LENGTH);
    pieces.add(piece.join("").toLowerCase());
  }
  const { rowCount } = readTotals(db);
  const lastId = db.get<{ id: number }>("SELECT max(_id) AS id FROM block")?.id ?? 0;
  const findSample = db.raw
    .prepare<unknown[], number>("SELECT rowid FROM fts_block WHERE fts_block MATCH ? LIMIT 1 OFFSET ?")
    .pluck();
  return [...pieces]
    .map((piece) => {
      const expression = quoteFtsText(piece);
      const reach = findSample.get(expression, RARITY_SAMPLE);
      const frequency = reach === undefined ? RARITY_SAMPLE : (RARITY_SAMPLE * lastId) / reach;
      return { expression, frequency: Math.min(frequency, rowCount) };
    })
    .toSorted((one, other) => one.frequency - other.frequency)
    .slice(0, count);
}

/** Where an accent may be stored in two ways, a piece of either. */
export function findRarestPiece(db: QueryConnection, term: string): Piece {
  const pieces = formsOf(term).map((form) => findRarestPieces(db, form, 1)[0]!);
  if (pieces.length === 1) return pieces[0]!;
  return {
    expression: `(${pieces.map(({ expression }) => expression).join(" OR ")})`,
    frequency: pieces.reduce((sum, { frequency }) => sum + frequency, 0),
  };
}
