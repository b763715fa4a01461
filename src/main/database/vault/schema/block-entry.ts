import type { TableDefinition } from "../../tables/table-definition.ts";
import { INTEGER, REQUIRED_INTEGER } from "./columns.ts";

const DAY_MS = 24 * 60 * 60 * 1000;

/**
 * To which entry a block belongs: the nearest one, from itself upwards. Folders and whatever else lies outside of all
 * entries have no row. Triggers keep this true, so that nobody who writes blocks has to think of it.
 */
export const blockEntry: TableDefinition = {
  name: "block_entry",
  columns: {
    block: { type: "INTEGER", primaryKey: true },
    entry: REQUIRED_INTEGER,
    /** When the entry begins, if it is an appointment. A whole day is stored as other times that are only a day. */
    start: INTEGER,
  },
  indexes: { idx_block_entry_entry: ["entry"] },
};

/** An evening in California may begin and end with days of Greenwich: the appointment itself tells what it takes. */
const mayTakeDays = (block: string): string => `coalesce((
  SELECT metadata ->> '$.entity.type' <> 'Event' OR coalesce(metadata ->> '$.entity.properties.is_all_day', 0)
  FROM block WHERE _id = ${block} AND json_valid(metadata)), 1)`;

/**
 * Only where all dates of an appointment are whole days, they can mean days. Any other start that looks like one gets a
 * millisecond more, and so does that of 1970, which would mean that there is none.
 */
const startOf = (entry: string): string => `(
  SELECT date_value + (date_value = 0 OR date_value % ${DAY_MS} = 0 AND (EXISTS (
    SELECT 1 FROM block_dates AS other WHERE other.block = start.block AND other.date_value % ${DAY_MS} <> 0)
    OR NOT ${mayTakeDays("start.block")}))
  FROM block_dates AS start
  WHERE start.block = ${entry} AND start.type = (SELECT _id FROM block_date_types WHERE type = 'startDate'))`;

/** What is to be known of these blocks, and of all that lies in them without being an entry itself. */
const withParts = (blocks: string): string => `
  WITH RECURSIVE part(block, entry, start) AS (
    ${blocks}
    UNION
    SELECT inner._id, part.entry, part.start FROM part CROSS JOIN block AS inner ON inner.container = part.block
    WHERE NOT inner.is_entry
  )
  SELECT block, entry, start FROM part`;

const NEW_BLOCK = `
  SELECT new._id, new._id, ${startOf("new._id")} WHERE new.is_entry
  UNION ALL
  SELECT new._id, entry, start FROM block_entry WHERE block = new.container AND NOT new.is_entry`;

const add = (rows: string): string => `INSERT OR REPLACE INTO block_entry (block, entry, start) ${rows};`;

// Below a block that has no row, no other has one by its means.
const forgetWithParts = (id: string): string => `
  DELETE FROM block_entry WHERE block IN (
    WITH RECURSIVE part(block) AS (
      SELECT block FROM block_entry WHERE block = ${id}
      UNION
      SELECT inner._id FROM part CROSS JOIN block AS inner ON inner.container = part.block
        CROSS JOIN block_entry ON block_entry.block = inner._id
      WHERE NOT inner.is_entry
    )
    SELECT block FROM part
  );`;

const holdsBlocks = (row: string): string => `EXISTS (SELECT 1 FROM block WHERE container = ${row}._id)`;

// Long chats have dates too, and none of them says when their messages begin.
const renewStart = (entry: string): string => `
  UPDATE block_entry SET start = ${startOf(entry)} WHERE entry = (
    SELECT entry FROM block_entry WHERE block = ${entry} AND entry = block AND start IS NOT ${startOf(entry)});`;

// Most blocks are written before what lies in them and deleted after it. To look for their parts would take longer than
// all the rest. Without enforced references, a replaced block leaves its row and its parts behind.
export const BLOCK_ENTRY_TRIGGERS: readonly string[] = [
  `CREATE TRIGGER IF NOT EXISTS block_entry_ai AFTER INSERT ON block WHEN NOT ${holdsBlocks("new")}
    BEGIN DELETE FROM block_entry WHERE block = new._id; ${add(NEW_BLOCK)} END`,
  `CREATE TRIGGER IF NOT EXISTS block_entry_parts_ai AFTER INSERT ON block WHEN ${holdsBlocks("new")}
    BEGIN ${forgetWithParts("new._id")} ${add(withParts(NEW_BLOCK))} END`,
  `CREATE TRIGGER IF NOT EXISTS block_entry_ad AFTER DELETE ON block WHEN NOT ${holdsBlocks("old")}
    BEGIN DELETE FROM block_entry WHERE block = old._id; END`,
  `CREATE TRIGGER IF NOT EXISTS block_entry_parts_ad AFTER DELETE ON block WHEN ${holdsBlocks("old")}
    BEGIN ${forgetWithParts("old._id")} END`,
  `CREATE TRIGGER IF NOT EXISTS block_entry_au AFTER UPDATE OF _id, container, is_entry ON block
    WHEN old._id <> new._id OR old.container IS NOT new.container OR old.is_entry <> new.is_entry
    BEGIN ${forgetWithParts("old._id")} ${forgetWithParts("new._id")} ${add(withParts(NEW_BLOCK))} END`,
  `CREATE TRIGGER IF NOT EXISTS block_entry_metadata_au AFTER UPDATE OF metadata ON block
    WHEN (SELECT start FROM block_entry WHERE block = new._id AND entry = new._id) IS NOT NULL
    BEGIN ${renewStart("new._id")} END`,
  `CREATE TRIGGER IF NOT EXISTS block_entry_dates_ai AFTER INSERT ON block_dates BEGIN ${renewStart("new.block")} END`,
  `CREATE TRIGGER IF NOT EXISTS block_entry_dates_ad AFTER DELETE ON block_dates BEGIN ${renewStart("old.block")} END`,
  `CREATE TRIGGER IF NOT EXISTS block_entry_dates_au AFTER UPDATE ON block_dates
    BEGIN ${renewStart("old.block")} ${renewStart("new.block")} END`,
];

/** Fills the empty table for the blocks that are there. */
export const FILL_BLOCK_ENTRIES = `INSERT INTO block_entry (block, entry, start)
  ${withParts(`SELECT _id, _id, ${startOf("block._id")} FROM block WHERE is_entry`)} ORDER BY block`;
