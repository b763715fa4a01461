import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { allOf } from "../../data-grid/queries/ui-filters.ts";
import { isFindable } from "./is-findable.ts";
import type { BlockSearch } from "./search-matches.ts";
import { holdsTerm } from "./term-condition.ts";
import { findRarestPieces } from "./term-pieces.ts";
import { countInTexts, type RankedBlock, rankCounted } from "./text-ranking.ts";

/** To read the texts of more blocks would take longer than to let the index rank them. */
const MANY_CANDIDATES = 2000;
const PIECE_LENGTH = 3;
const PIECES_LOOKED_UP = 4;

/**
 * All matches of a search for one phrase, the best first; nothing where they may be many. FTS5 would go twice through
 * the long lists of all pieces of the phrase. The rarest of them lead to few blocks, whose texts tell the rest.
 */
export function findRarePhrase(db: QueryConnection, search: BlockSearch): RankedBlock[] | undefined {
  const phrase = readPhrase(search);
  if (!phrase || phrase.length === PIECE_LENGTH) return undefined;
  const candidates = findCandidates(db, phrase);
  if (candidates.length === MANY_CANDIDATES) return undefined;
  const isInText = search.isInText ? holdsTerm(db, phrase, true) : undefined;
  const found = countInTexts(db, candidates, [phrase], allOf([search.scope, isFindable(search), isInText]));
  return rankCounted(
    db,
    found.filter(({ isInScope }) => isInScope),
    [found.length],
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
  return phrase ? rankCounted(db, countInTexts(db, ids, [phrase]), [matchCount]) : undefined;
}

/** Beyond ASCII, FTS5 has its own idea of what a small letter is. */
function readPhrase({ expression }: BlockSearch): string | undefined {
  return /^(?:content : )?"([ !#-~]{3,})"$/.exec(expression)?.[1];
}

/** The blocks in which the rarest pieces of the phrase stand close together. */
function findCandidates(db: QueryConnection, phrase: string): number[] {
  const rarest = findRarestPieces(db, phrase, PIECES_LOOKED_UP).map(({ expression }) => expression);
  return db.raw
    .prepare<unknown[], number>("SELECT rowid FROM fts_block WHERE fts_block MATCH ? LIMIT ?")
    .pluck()
    .all(`NEAR(${rarest.join(" ")}, ${phrase.length - PIECE_LENGTH - 1})`, MANY_CANDIDATES);
}
