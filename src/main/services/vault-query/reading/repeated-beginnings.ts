import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readableText } from "../../../database/vault/schema/readable-text.ts";
import { parseRecord } from "../../../libs/parse-record.ts";

interface RepeatedText {
  readonly _id: number;
  readonly container: number;
  readonly metadata: string | null;
  readonly isInEntry: number;
}

const REPEATED_TEXTS = `
  SELECT block._id, block.container, block.metadata, whole.is_entry AS isInEntry
  FROM json_each(?) AS wanted
    CROSS JOIN block ON block._id = wanted.value
    CROSS JOIN block AS whole ON whole._id = block.container
  WHERE ${readableText("block")} = ${readableText("whole")} AND NOT EXISTS (
    SELECT 1 FROM block AS earlier INDEXED BY idx_block_container_sequence
    WHERE earlier.container = block.container AND (earlier.sequence, earlier._id) < (block.sequence, block._id))`;

/**
 * Messages of chats repeat their first paragraph, and some titles the first line: both are blocks. Gives each such
 * beginning with the block that says the same.
 */
export function findRepeatedBeginnings(
  db: QueryConnection,
  blockIds: readonly number[],
): ReadonlyMap<number, number> {
  const repeated = db.all<RepeatedText>(REPEATED_TEXTS, JSON.stringify(blockIds));
  return new Map(repeated.filter(isSameText).map(({ _id, container }) => [_id, container]));
}

/** A conversation can be called like its first message, which somebody says all the same. */
function isSameText({ isInEntry, metadata }: RepeatedText): boolean {
  const { shape } = (isInEntry && parseRecord(metadata)) || {};
  return !Array.isArray(shape) || shape[1] !== "turn";
}

/** A message and its first paragraph are one find: the message stands where the first of them was. */
export function joinRepetitions(db: QueryConnection, blockIds: readonly number[]): number[] {
  const repeated = findRepeatedBeginnings(db, blockIds);
  const found = new Set(blockIds);
  const toWhole = (id: number): number => {
    const whole = repeated.get(id);
    return whole !== undefined && found.has(whole) ? toWhole(whole) : id;
  };
  return [...new Set(blockIds.map(toWhole))];
}
