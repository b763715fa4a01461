import { TAGS_BESIDE_ANSWER, TYPES_BESIDE_ANSWER } from "../../../../../shared/reading/beside-answer.ts";
import { findRepeatedPart, type RepeatedPart } from "../../../../../shared/reading/find-repeated-part.ts";
import { DETAIL_TYPES, writeDetail } from "../../../../../shared/reading/write-detail.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { searchedText } from "../../../database/vault/schema/searched-text.ts";
import { IS_QUOTE } from "../documents/queries/read-quotes.ts";
import { readSpeakerForModels } from "./speaker-for-models.ts";

/** A block, here called a message, with a text that stands first in it. */
interface FirstText {
  readonly messageId: number;
  readonly message: string;
  readonly isEntry: number;
  readonly textId: number;
  readonly text: string;
  /** Nothing stands before it. */
  readonly isFirst: number;
  /** It is thinking, or a tool. */
  readonly isBeside: number;
}

/** The name of a tool may stand before what it was asked, and in the text what was thought before it. */
const LONGEST_ADDITION = 3000;

const IS_PLAIN = `${TAGS_BESIDE_ANSWER.map((tag) => `part.content NOT GLOB '<${tag}[ >]*</${tag}>'`).join(" AND ")}
  AND CASE WHEN json_valid(part.metadata)
    THEN coalesce(part.metadata ->> '$.processed_data.blockType', '') NOT IN ('${TYPES_BESIDE_ANSWER.join("', '")}')
    ELSE true END`;
const firstBelow = (message: string, condition: string) => `
  SELECT _id FROM block AS part INDEXED BY idx_block_container_sequence
  WHERE part.container = ${message} AND ${condition} ORDER BY sequence, _id LIMIT 1`;

/** Texts that differ more in length don't repeat each other: of a long one, the rest needn't be read. */
const FIRST_TEXTS = `
  WITH message AS MATERIALIZED (
    SELECT DISTINCT block.container AS _id
    FROM json_each(?) AS wanted CROSS JOIN block ON block._id = wanted.value WHERE block.container IS NOT NULL),
  pair AS MATERIALIZED (
    SELECT _id AS messageId, (${firstBelow("message._id", "true")}) AS firstId,
      (${firstBelow("message._id", IS_PLAIN)}) AS plainId
    FROM message),
  compared AS (
    SELECT messageId, text._id AS textId, text._id IS firstId AS isFirst, text._id IS NOT plainId AS isBeside,
      whole.is_entry AS isEntry, ${searchedText("text")} AS text, ${searchedText("whole")} AS message
    FROM pair CROSS JOIN block AS whole ON whole._id = messageId
      CROSS JOIN block AS text ON text._id IN (firstId, plainId))
  SELECT messageId, textId, isFirst, isBeside, isEntry,
    substr(text, 1, length(message) + ${LONGEST_ADDITION}) AS text,
    substr(message, 1, length(text) + ${LONGEST_ADDITION}) AS message
  FROM compared WHERE text <> '' AND message <> ''`;

const DETAILS = `
  SELECT _id, container, content, metadata FROM block
  WHERE _id IN (SELECT value FROM json_each(?)) AND container IS NOT NULL
    AND (${DETAIL_TYPES.map((type) => `instr(metadata, '"${type}"')`).join(" OR ")})`;

const MOST_LEVELS = 100;
/** Finds show about as much of a text. */
const LONGEST_SHORT_QUOTE = 500;
const QUOTED = `
  WITH RECURSIVE line (part, _id, height) AS (
    SELECT value, value, 0 FROM json_each(:ids)
    UNION ALL
    SELECT part, container, height + 1 FROM line JOIN block USING (_id)
    WHERE container IS NOT NULL AND height < ${MOST_LEVELS})
  SELECT part, _id AS quote FROM line JOIN block USING (_id)
  WHERE height > 0 AND _id IN (SELECT value FROM json_each(:ids))
    AND length(content) <= ${LONGEST_SHORT_QUOTE} AND ${IS_QUOTE}`;

/**
 * Messages of chats repeat the first line of what is said in them, and some titles that of the text: both are blocks. Gives
 * each repetition with the block that says all of it, in the place where it is said. It is about the blocks with these ids
 * and those above them, of which the `root` is read in any case. What lies below an appointment or a contact for programs
 * alone counts as told by these.
 */
export function findRepetitions(
  db: QueryConnection,
  blockIds: readonly number[],
  root?: number,
): ReadonlyMap<number, number> {
  const texts = db.all<FirstText>(FIRST_TEXTS, JSON.stringify(blockIds));
  const repeated = Array.from(Map.groupBy(texts, ({ messageId }) => messageId).values(), findRepeated);
  const found = repeated.flatMap((each) => each ?? []);
  const said = findSaid(
    db,
    found.flatMap(({ part: { messageId, textId } }) => [messageId, textId]),
  );
  return new Map([
    ...found.flatMap((each) => (isRepetition(each, said) ? [toWhole(each, root)] : [])),
    ...findTold(db, blockIds),
  ]);
}

function findTold(
  db: QueryConnection,
  blockIds: readonly number[],
): (readonly [id: number, whole: number])[] {
  const details = db.all<{ _id: number; container: number; content: string; metadata: string }>(
    DETAILS,
    JSON.stringify(blockIds),
  );
  return details
    .filter(({ content, metadata }) => writeDetail(content, metadata) === "")
    .map(({ _id, container }) => [_id, container]);
}

function findRepeated(parts: readonly FirstText[]): RepeatedPart<FirstText> | undefined {
  const message = parts
    .map((part) => part.message)
    .reduce((one, other) => (one.length < other.length ? other : one));
  return findRepeatedPart(message, parts);
}

/** Metadata can be long, and few texts repeat another one. */
function findSaid(db: QueryConnection, blockIds: readonly number[]): ReadonlySet<number> {
  const blocks = db.all<{ _id: number; metadata: string | null }>(
    "SELECT _id, metadata FROM block WHERE _id IN (SELECT value FROM json_each(?))",
    JSON.stringify(blockIds),
  );
  const said = blocks.filter(({ metadata }) => readSpeakerForModels(parseRecord(metadata) ?? {}) !== null);
  return new Set(said.map(({ _id }) => _id));
}

function isRepetition({ part }: RepeatedPart<FirstText>, said: ReadonlySet<number>): boolean {
  const { messageId, message, isEntry, textId, text, isFirst } = part;
  if (!isEntry && said.has(messageId)) return true;
  // Other texts can begin like the one above them, and a conversation be called like its first message.
  return isFirst === 1 && text === message && !said.has(textId);
}

function toWhole(
  { part, isLonger }: RepeatedPart<FirstText>,
  root: number | undefined,
): readonly [id: number, whole: number] {
  const { messageId, textId, isFirst } = part;
  const isInMessage = !isLonger && (isFirst === 1 || messageId === root);
  return isInMessage ? [textId, messageId] : [messageId, textId];
}

/**
 * A message and its first paragraph are one find, which stands where the first of them was, and so are a short quotation
 * and what lies in it.
 */
export function joinRepetitions(db: QueryConnection, blockIds: readonly number[]): number[] {
  const repetitions = new Map(findRepetitions(db, blockIds));
  const quoted = db.all<{ part: number; quote: number }>(QUOTED, { ids: JSON.stringify(blockIds) });
  // One that is repeated itself may be so by what lies in it.
  const wholes = quoted.filter(({ quote }) => !repetitions.has(quote));
  for (const { part, quote } of wholes) repetitions.set(part, quote);
  const found = new Set(blockIds);
  const join = (id: number): number => {
    const whole = repetitions.get(id);
    return whole !== undefined && found.has(whole) ? join(whole) : id;
  };
  return [...new Set(blockIds.map(join))];
}
