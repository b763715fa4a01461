import { MAX_HIERARCHY_DEPTH } from "../../blocks/block-anchors.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";
import { SIDES, type Side } from "./sides.ts";

const createTable = ({ unmatched }: Side) => `
  CREATE TEMP TABLE ${unmatched} (
    id INTEGER PRIMARY KEY,
    -- The name of the entry whose text it is. Entries and folders have none.
    entry TEXT,
    -- Where it stands in the text of that entry.
    place TEXT,
    -- Whether the other state has its name, but for another entry.
    has_namesake INTEGER NOT NULL DEFAULT 0
  )`;

// In the order of their indexes, a million names are compared in a tenth of a second.
const findUnmatched = ({ blocks, unmatched }: Side, other: Side) => `
  INSERT INTO ${unmatched} (id)
  SELECT (SELECT min(id) FROM ${blocks} AS own WHERE own.source_uid = unmatched.source_uid)
  FROM (SELECT source_uid FROM ${blocks} EXCEPT SELECT source_uid FROM ${other.blocks}) AS unmatched`;

/** Sorts as text in the order of the numbers. */
export const placeOf = (block: string): string => `printf('%017d', ${block}.sequence + 1000000000000)`;

/** All texts of these entries, as `part` with their `id`, `entry` and `place`. */
export const withTextsOf = ({ blocks }: Side, selectEntries: string): string => `
  WITH RECURSIVE part (id, entry, uid, place) AS (
    SELECT NULL, uid, uid, '' FROM (${selectEntries})
    UNION ALL
    SELECT block.id, part.entry, block.source_uid, part.place || ${placeOf("block")}
    FROM part CROSS JOIN ${blocks} AS block ON block.container = part.uid WHERE NOT block.is_entry
  )`;

// From what holds texts up to the nearest entry.
const findEntriesAbove = ({ blocks, unmatched }: Side) => `
  CREATE TEMP TABLE holder AS
  WITH RECURSIVE above (holder, uid, place, depth) AS (
    SELECT DISTINCT own.container, own.container, '', 0
    FROM ${unmatched} CROSS JOIN ${blocks} AS own USING (id) WHERE NOT own.is_entry AND own.container IS NOT NULL
    UNION ALL
    SELECT above.holder, block.container, ${placeOf("block")} || above.place, above.depth + 1
    FROM above CROSS JOIN ${blocks} AS block ON block.source_uid = above.uid
    WHERE NOT block.is_entry AND block.container IS NOT NULL AND above.depth < ${MAX_HIERARCHY_DEPTH}
  )
  SELECT holder AS uid, above.uid AS entry, place FROM above
  CROSS JOIN ${blocks} AS block ON block.source_uid = above.uid WHERE block.is_entry GROUP BY holder`;

const assignTexts = ({ blocks, unmatched }: Side) => `
  UPDATE ${unmatched} AS text SET entry = holder.entry, place = holder.place || ${placeOf("own")}
  FROM ${blocks} AS own JOIN holder ON holder.uid = own.container
  WHERE own.id = text.id AND NOT own.is_entry`;

/**
 * Lists the blocks whose names only one of the two states has, and tells texts from entries and folders. Answers whether
 * there are any.
 */
export function findUnmatchedBlocks(tempDb: TempDatabase): boolean {
  let count = 0;
  for (const [side, other] of SIDES) {
    tempDb.run(createTable(side));
    count += tempDb.run(findUnmatched(side, other)).changes;
  }
  if (count === 0) return false;
  for (const [side] of SIDES) {
    tempDb.run(findEntriesAbove(side));
    tempDb.run(assignTexts(side));
    tempDb.run("DROP TABLE holder");
  }
  return true;
}
