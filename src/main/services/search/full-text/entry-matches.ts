import { sql } from "kysely";
import { isIndexed, isWholeWord } from "../../../../../shared/search/search-term.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { ownTime } from "../../../database/vault/schema/own-time.ts";
import { readSummary } from "../../data-grid/queries/read-summary.ts";
import { allOf, anyOf, isAmong, type MaybeCondition } from "../../data-grid/queries/ui-filters.ts";
import { isStillWanted } from "../../data-grid/reader/interruption.ts";
import { type ClosestPassages, findClosestPassages, type WordsInPassage } from "./closest-passages.ts";
import type { PassageSearch } from "./find-fitting-passages.ts";
import { isFindable } from "./is-findable.ts";
import { toExpression } from "./search-plan.ts";
import { type SearchTree, wantedTermsOf } from "./search-tree.ts";
import { holdsTerm } from "./term-condition.ts";
import { findRarestPiece } from "./term-pieces.ts";
import { readTotals } from "./text-ranking.ts";

interface PlacedBlock {
  readonly _id: number;
  readonly entry: number;
}

interface VisiblePassage extends PlacedBlock {
  readonly time: number;
  readonly isFind: number;
}

/** Knows how a word may be spelled, in some entries or all. */
export type Respell = (word: SearchTree, entries: ReadonlySet<number> | undefined) => SearchTree;

const HOUR_MS = 60 * 60 * 1000;
const DAY_MS = 24 * HOUR_MS;
/** Passages that are less apart belong together equally well. */
const CLOSENESS_MS = [HOUR_MS, DAY_MS, 7 * DAY_MS, 30 * DAY_MS, 365 * DAY_MS];
/** To look at the texts of an entry takes about as long as to read so many finds of the index. */
const FINDS_PER_ENTRY = 50;
const MOST_NEAR_WORDS = 5;
const NO_PASSAGES: ClosestPassages = { passages: [], spreadMs: 0, latest: 0 };
/** Blocks with such a word are no find without another one. */
const COMMON_FREQUENCY = 20_000;

/**
 * The entries that hold all words, but not in a single passage: those first whose passages are closest to each other in
 * time, then the newest. Each is given as the fewest passages that hold its words, and behind all of them follows what
 * holds them together with its title. A word may be one of several spellings, for which `respell` looks as soon as it
 * matters.
 */
export function findEntryMatches(
  db: QueryConnection,
  search: PassageSearch,
  words: readonly SearchTree[],
  respell: Respell = (word) => word,
): number[] {
  const lists: (readonly PlacedBlock[])[] = [];
  let entries = search.entries && new Set(search.entries);
  for (const word of putRarestFirst(db, words)) {
    const found = findHolders(db, respell(word, entries), entries);
    entries = new Set(found.map(({ entry }) => entry));
    if (entries.size === 0) return [];
    lists.push(found);
  }
  const all = allBitsOf(lists.length);
  const found = readHeldWords(db, search, lists, entries!).flatMap((held) => {
    const isFoundAlready = held.some((passage) => isWhole(passage, all));
    const closest = isFoundAlready ? NO_PASSAGES : findClosestPassages(held, all);
    return closest ? { ...closest, others: listOthersBelowTitle(held, closest, all) } : [];
  });
  const ordered = found.toSorted(compareCloseness);
  return [...ordered.flatMap(listIds), ...ordered.flatMap(({ others }) => others)];
}

/** What is found by itself, without the rest of its entry. */
const isWhole = ({ words, isFind }: WordsInPassage, all: number): boolean => isFind && words === all;

/**
 * Somebody who types "anna cinema" means all that was said of it in the chat with Anna, not only by her. The newest comes
 * first.
 */
function listOthersBelowTitle(
  held: readonly WordsInPassage[],
  { passages }: ClosestPassages,
  words: number,
): number[] {
  const title = held.find(({ isTitle }) => isTitle);
  if (!title || isWhole(title, words)) return [];
  const chosen = new Set([...passages, ...held.filter((passage) => isWhole(passage, words))]);
  return held
    .filter((passage) => passage.isFind && (passage.words | title.words) === words && !chosen.has(passage))
    .toSorted((one, other) => other.time - one.time)
    .map(({ _id }) => _id);
}

/** The passages of the entries that hold most of the rarest words. */
export function findNearMatches(
  db: QueryConnection,
  search: PassageSearch,
  words: readonly SearchTree[],
): number[] {
  const lists: (readonly PlacedBlock[])[] = [];
  const rarities: number[] = [];
  const entries = new Set<number>();
  const { rowCount } = readTotals(db);
  // Titles from other times would be far too many to look at here.
  const scope = allOf([search.scope, search.isInTime]);
  // Short words tell little, unless their writing has no longer ones.
  const telling = words.filter((word) => !wantedTermsOf(word).some(isWholeWord));
  for (const word of putRarestFirst(db, telling)) {
    const frequency = Math.min(estimateFrequency(db, word), rowCount);
    // What is common only tells which of the others are better.
    const isCommon = entries.size > 0 && frequency > COMMON_FREQUENCY;
    const found = findHolders(db, word, isCommon ? entries : undefined, scope);
    if (found.length === 0) continue;
    rarities.push(Math.log(1 + rowCount / (isCommon ? frequency : found.length)));
    for (const { entry } of found) entries.add(entry);
    if (lists.push(found) === MOST_NEAR_WORDS) break;
  }
  const found = readHeldWords(db, search, lists, entries).flatMap((passages) => {
    const held = passages.reduce((bits, passage) => bits | passage.words, 0);
    const worth = rarities.reduce((sum, rarity, index) => sum + (held & (1 << index) ? rarity : 0), 0);
    return { ...findClosestPassages(passages, held)!, worth };
  });
  const most = found.reduce((best, { worth }) => Math.max(best, worth), 0);
  return found
    .filter(({ worth }) => worth > most / 2)
    .toSorted((one, other) => other.worth - one.worth || compareCloseness(one, other))
    .flatMap(listIds);
}

const allBitsOf = (count: number): number => (2 ** count - 1) | 0;

function putRarestFirst(db: QueryConnection, words: readonly SearchTree[]): SearchTree[] {
  const frequencies = new Map(words.map((word) => [word, estimateFrequency(db, word)]));
  return words.toSorted((one, other) => frequencies.get(one)! - frequencies.get(other)!);
}

function estimateFrequency(db: QueryConnection, word: SearchTree): number {
  const estimate = (term: string) =>
    isIndexed(term) ? findRarestPiece(db, term).frequency : Number.MAX_SAFE_INTEGER;
  return wantedTermsOf(word).reduce((sum, term) => sum + estimate(term), 0);
}

/** The blocks with this word, in some entries or all. Only few may be left where the scope is narrow. */
function findHolders(
  db: QueryConnection,
  word: SearchTree,
  entries: ReadonlySet<number> | undefined,
  scope?: MaybeCondition,
): readonly PlacedBlock[] {
  const isWithin = allOf([
    entries && isAmong("held.entry", [...entries]),
    scope && sql<never>`EXISTS (SELECT 1 FROM block WHERE block._id = held.block AND ${scope})`,
  ]);
  const frequency = estimateFrequency(db, word);
  const isListed = frequency < (entries ? entries.size * FINDS_PER_ENTRY : Number.MAX_SAFE_INTEGER);
  const query = isListed
    ? sql<PlacedBlock>`
      SELECT held.block AS _id, held.entry FROM fts_block CROSS JOIN block_entry AS held ON held.block = fts_block.rowid
      WHERE ${allOf([sql`fts_block MATCH ${toExpression(word)}`, isStillWanted(db.raw, "fts_block.rowid"), isWithin])}`
    : sql<PlacedBlock>`
      SELECT held.block AS _id, held.entry FROM block_entry AS held CROSS JOIN block ON block._id = held.block
      WHERE ${allOf([isWithin, anyOf(wantedTermsOf(word).map((term) => holdsTerm(db, term)))])}`;
  return readSummary(db, query.compile(db.compose));
}

/** What the reader may see of the entries, with the words that each passage holds. */
function readHeldWords(
  db: QueryConnection,
  search: PassageSearch,
  lists: readonly (readonly PlacedBlock[])[],
  entries: ReadonlySet<number>,
): WordsInPassage[][] {
  const held = new Map<number, number>();
  for (const [index, list] of lists.entries()) {
    for (const { _id, entry } of list) {
      if (entries.has(entry)) held.set(_id, (held.get(_id) ?? 0) | (1 << index));
    }
  }
  const passages = new Map<number, WordsInPassage[]>();
  for (const { _id, entry, time, isFind } of readVisible(db, search, [...held.keys()])) {
    const passage = { _id, time, words: held.get(_id)!, isTitle: _id === entry, isFind: isFind !== 0 };
    const known = passages.get(entry);
    if (known) known.push(passage);
    else passages.set(entry, [passage]);
  }
  return [...passages.values()];
}

function readVisible(
  db: QueryConnection,
  search: PassageSearch,
  ids: readonly number[],
): readonly VisiblePassage[] {
  const { scope, isInTime } = search;
  const isCounted = isInTime && anyOf([sql`held.entry = held.block`, isInTime]);
  const isVisible = allOf([scope, isCounted, isFindable(search)]);
  const query = sql<VisiblePassage>`
    SELECT block._id, held.entry, ${sql.raw(ownTime("block"))} AS time,
      ${isInTime ?? sql`true`} AS isFind
    FROM json_each(${JSON.stringify(ids)}) AS wanted
      CROSS JOIN block_entry AS held ON held.block = wanted.value CROSS JOIN block ON block._id = wanted.value
    WHERE ${isVisible}`;
  return readSummary(db, query.compile(db.compose));
}

function compareCloseness(one: ClosestPassages, other: ClosestPassages): number {
  return distanceOf(one) - distanceOf(other) || other.latest - one.latest;
}

const distanceOf = ({ spreadMs }: ClosestPassages): number =>
  CLOSENESS_MS.filter((step) => spreadMs >= step).length;

const listIds = ({ passages }: ClosestPassages): number[] => passages.map(({ _id }) => _id);
