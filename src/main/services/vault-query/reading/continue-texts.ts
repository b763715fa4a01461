import { isBesideAnswer } from "../../../../../shared/reading/beside-answer.ts";
import { findRepeatedPart } from "../../../../../shared/reading/find-repeated-part.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { withReadableContent } from "../../../database/vault/readable-content.ts";
import { TABLE_PART_CONDITION } from "../../../database/vault/schema/vault-indexes.ts";
import { type DocumentWalk, selectDocumentIds } from "../../data-grid/queries/document-walk.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { findHiddenBlocks } from "../../reading-scope/visible-blocks.ts";
import { IS_QUOTE } from "../documents/queries/read-quotes.ts";
import { findRepetitions } from "./find-repetitions.ts";
import { readSpeakerForModels } from "./speaker-for-models.ts";

interface BegunText {
  readonly _id: number;
  /** As one reads it. */
  readonly content: string;
}

export interface ContinuedText {
  readonly text: string;
  /** Whether still more follows. */
  readonly goesOn: boolean;
}

interface ReadingLimit {
  readonly reader: ReadingScope;
  readonly mostChars: number;
}

interface Part {
  readonly _id: number;
  readonly container: number;
  readonly content: string;
  readonly metadata: string | null;
  readonly isEntry: number;
  readonly isQuote: number | null;
  readonly isOfTable: number | null;
  /** Then it only tells where a text ends. */
  readonly isHidden: boolean;
}

/** Few paragraphs are shorter. */
const LEAST_CHARS_PER_PART = 20;
/** Enough to see whether a text goes on. */
const LOOKED_AT_CHARS = 240;
const MOST_LEVELS = 100;

const HAVE_PARTS = `
  SELECT block._id FROM json_each(?) AS wanted CROSS JOIN block ON block._id = wanted.value
  WHERE EXISTS (SELECT 1 FROM block AS part INDEXED BY idx_block_container_sequence WHERE part.container = block._id)
    AND ${IS_QUOTE} IS NOT true`;
const PARTS = `
  SELECT _id, container, substr(content, 1, :mostChars) AS content, metadata, is_entry OR is_boundary AS isEntry,
    ${IS_QUOTE} AS isQuote, ${TABLE_PART_CONDITION} AS isOfTable
  FROM block WHERE _id IN (SELECT value FROM json_each(:ids))`;

/**
 * The texts of those of the blocks whose text goes on in the blocks below, up to about so many characters: of an assistant's
 * answer, the block itself has only the first line, and of a note the title.
 */
export function continueTexts(
  db: QueryConnection,
  blocks: readonly BegunText[],
  { reader, mostChars }: ReadingLimit,
): ReadonlyMap<number, ContinuedText> {
  const short = new Map(
    blocks.filter(({ content }) => content.length < mostChars).map(({ _id, content }) => [_id, content]),
  );
  const begun = db.all<{ _id: number }>(HAVE_PARTS, JSON.stringify([...short.keys()]));
  const limit = Math.ceil(mostChars / LEAST_CHARS_PER_PART);
  const selections = begun.map(({ _id }) => ({ _id, ...selectParts(db, _id, limit) }));
  const ids = selections.flatMap(({ partIds }) => partIds);
  const parts = loadParts(db, ids, { reader, mostChars });
  const continued = new Map<number, ContinuedText>();
  for (const { _id, partIds, isWhole } of selections) {
    const read = partIds.flatMap((id) => parts.get(id) ?? []);
    const isMixed = read.some(({ isHidden }) => isHidden);
    const hasMore = !isWhole && (!isMixed || hasVisiblePartsFrom(db, _id, limit, reader));
    const text = continueText(short.get(_id)!, read, hasMore);
    if (text) continued.set(_id, text);
  }
  return continued;
}

/** Those of the blocks whose text goes on below, however long it is before. */
export function findContinued(
  db: QueryConnection,
  blockIds: readonly number[],
  reader: ReadingScope,
): ReadonlySet<number> {
  const beginnings = blockIds.map((_id) => ({ _id, content: "" }));
  return new Set(continueTexts(db, beginnings, { reader, mostChars: LOOKED_AT_CHARS }).keys());
}

/** The same blocks. Where a text goes on below, a "…" at its end says so in lists. */
export function markContinued<Found extends { readonly block: BegunText }>(
  db: QueryConnection,
  found: readonly Found[],
  reader: ReadingScope,
): Found[] {
  const ids = found.map(({ block }) => block._id);
  const continued = findContinued(db, ids, reader);
  return found.map((each) => {
    const { block } = each;
    return continued.has(block._id) ? { ...each, block: { ...block, content: `${block.content} …` } } : each;
  });
}

/** The same blocks, from whose texts excerpts are taken: these show by "…" where a text goes on. */
export function withContinuedTexts<Block extends BegunText>(
  db: QueryConnection,
  blocks: readonly Block[],
  limit: ReadingLimit,
): Block[] {
  const continued = continueTexts(db, blocks, limit);
  return blocks.map((block) => {
    const { text, goesOn } = continued.get(block._id) ?? { text: block.content, goesOn: false };
    return { ...block, content: goesOn ? `${text} …` : text };
  });
}

const walkBelow = (rootId: number): DocumentWalk => ({ rootId, maxDepth: MOST_LEVELS, isBounded: true });

/** The first blocks below one, without the line that it repeats. */
function selectParts(db: QueryConnection, rootId: number, limit: number) {
  const ids = selectDocumentIds(db, walkBelow(rootId), { limit, offset: 0 });
  const repetitions = findRepetitions(db, ids, rootId);
  const partIds = ids.filter((id) => id !== rootId && !repetitions.has(id));
  return { partIds, isWhole: ids.length < limit };
}

/** Nothing tells of what is closed to the reader. */
function hasVisiblePartsFrom(
  db: QueryConnection,
  rootId: number,
  offset: number,
  reader: ReadingScope,
): boolean {
  const ids = selectDocumentIds(db, walkBelow(rootId), { limit: -1, offset });
  return findHiddenBlocks(db.raw, reader, ids).size < ids.length;
}

function loadParts(
  db: QueryConnection,
  ids: readonly number[],
  { reader, mostChars }: ReadingLimit,
): ReadonlyMap<number, Part> {
  const hidden = findHiddenBlocks(db.raw, reader, ids);
  const stored = db.all<Omit<Part, "isHidden">>(PARTS, { ids: JSON.stringify(ids), mostChars });
  const read = withReadableContent(db.raw, stored, { mostCharacters: mostChars });
  return new Map(read.map((part) => [part._id, { ...part, isHidden: hidden.has(part._id) }]));
}

function continueText(
  beginning: string,
  parts: readonly Part[],
  hasMore: boolean,
): ContinuedText | undefined {
  const next = parts.findIndex(hasOwnText);
  const goesOn = next < 0 && hasMore;
  const [first, ...others] = listSaid(next < 0 ? parts : parts.slice(0, next));
  if (first === undefined) return goesOn ? { text: beginning, goesOn } : undefined;
  const isRepeated = findRepeatedPart(beginning, [{ text: first, isBeside: false }]) !== undefined;
  return { text: [...(isRepeated ? [] : [beginning]), first, ...others].join("\n\n"), goesOn };
}

/** Entries, and what somebody else says below, don't continue a text. */
function hasOwnText({ isEntry, metadata }: Part): boolean {
  return isEntry !== 0 || readSpeakerForModels(parseRecord(metadata) ?? {}) !== null;
}

/** A table and a quotation hold the texts of their parts. */
function listSaid(parts: readonly Part[]): string[] {
  const quoted = new Set<number>();
  const said: string[] = [];
  for (const { _id, container, content, metadata, isQuote, isOfTable, isHidden } of parts) {
    const isQuoted = quoted.has(container);
    if (isQuoted || isQuote) quoted.add(_id);
    if (isHidden || isQuoted || isOfTable || isBesideAnswer(content, parseRecord(metadata))) continue;
    if (content.trim()) said.push(content);
  }
  return said;
}
