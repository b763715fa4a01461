import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readableText } from "../../../database/vault/schema/readable-text.ts";
import { nameSpeaker } from "./name-speaker.ts";

interface RepeatedText {
  readonly _id: number;
  readonly container: number;
  readonly metadata: string | null;
  readonly isInEntry: number;
  readonly isWhole: number;
  readonly messageMetadata: string | null;
}

const REPEATED_TEXTS = `
  WITH first AS (
    SELECT block._id, block.container, block.metadata, whole.is_entry AS isInEntry,
      whole.metadata AS messageMetadata, ${readableText("block")} AS text, ${readableText("whole")} AS message
    FROM json_each(?) AS wanted
      CROSS JOIN block ON block._id = wanted.value
      CROSS JOIN block AS whole ON whole._id = block.container
    WHERE NOT EXISTS (
      SELECT 1 FROM block AS earlier INDEXED BY idx_block_container_sequence
      WHERE earlier.container = block.container
        AND (earlier.sequence, earlier._id) < (block.sequence, block._id))),
  compared AS (
    SELECT *, CASE WHEN message LIKE '%...' THEN substr(message, 1, length(message) - 3) ELSE message END AS line,
      -- Calls of tools begin with the tool's name.
      message = text OR (isInEntry = 0 AND text <> '' AND substr(message, -length(text) - 2) = ': ' || text) AS isWhole
    FROM first)
  SELECT _id, container, metadata, isInEntry, isWhole, messageMetadata FROM compared
  WHERE isWhole OR (isInEntry = 0 AND line <> '' AND substr(text, 1, length(line)) = line)`;

/**
 * Messages of chats repeat the first line of what is said in them, and some titles that of the text: both are blocks. Gives
 * each repetition with the block that says all of it, which of a long line is the one below. The blocks above those with
 * these ids count as well.
 */
export function findRepetitions(
  db: QueryConnection,
  blockIds: readonly number[],
): ReadonlyMap<number, number> {
  const repeated = db.all<RepeatedText>(REPEATED_TEXTS, JSON.stringify(blockIds)).filter(isRepetition);
  return new Map(
    repeated.map(({ _id, container, isWhole }) => (isWhole ? [_id, container] : [container, _id])),
  );
}

function isRepetition({ isInEntry, isWhole, metadata, messageMetadata }: RepeatedText): boolean {
  // Other texts can begin like the one above them without repeating it.
  if (!isWhole) return nameSpeaker(parseRecord(messageMetadata) ?? {}) !== null;
  // A conversation can be called like its first message, which somebody says all the same.
  return !isInEntry || nameSpeaker(parseRecord(metadata) ?? {}) === null;
}

/** A message and its first paragraph are one find, which stands where the first of them was. */
export function joinRepetitions(db: QueryConnection, blockIds: readonly number[]): number[] {
  const repetitions = findRepetitions(db, blockIds);
  const found = new Set(blockIds);
  const toWhole = (id: number): number => {
    const whole = repetitions.get(id);
    return whole !== undefined && found.has(whole) ? toWhole(whole) : id;
  };
  return [...new Set(blockIds.map(toWhole))];
}
