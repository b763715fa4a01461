/*
 * Finds out which old block became which new one by the row numbers in `former_row`, not by name
 * or text. If a new block is unknown, it answers false before changing anything. Otherwise it
 * fills `pair`, `gone_block` and `new_block`, and only then calls `giveNewNames` and
 * `noteMovedEntries`. These tables last for one call.
 */
import type { TempDatabase } from "../../framework/temp-database.ts";
import { withTextsOf } from "./find-unmatched-blocks.ts";
import { giveNewNames } from "./give-new-names.ts";
import { isAnotherText } from "./is-another-text.ts";
import { noteMovedEntries } from "./note-moved-entries.ts";
import { NEW, OLD, type Side } from "./sides.ts";

/**
 * An empty `former_row` counts as unknown as well. Otherwise a single new block is enough whose
 * uid is neither in the previous state nor in the history.
 */
const IS_ANY_UNKNOWN = `
  SELECT NOT EXISTS (SELECT 1 FROM former_row) OR EXISTS (
    SELECT 1 FROM new_state AS new
    WHERE NOT EXISTS (SELECT 1 FROM previous_state AS old WHERE old.source_uid = new.source_uid)
      AND NOT EXISTS (SELECT 1 FROM former_row WHERE former_row.source_uid = new.source_uid)
  ) AS isAnyUnknown`;

/**
 * A block has at most one partner on either side: the keys of `pair` see to it, and INSERT OR
 * IGNORE skips a second match instead of failing.
 */
const CREATE_TABLES = [
  "CREATE TEMP TABLE pair (old_id INTEGER PRIMARY KEY, new_id INTEGER NOT NULL UNIQUE)",
  "CREATE TEMP TABLE gone_block (id INTEGER PRIMARY KEY)",
  "CREATE TEMP TABLE new_block (id INTEGER PRIMARY KEY, has_namesake INTEGER NOT NULL)",
];

/**
 * If row 7 is called "b" now and was "a" in the history, the old block "b" is paired with the new
 * block "a". A block whose name stays the same needs no pair.
 */
const PAIR_BY_NUMBER = `
  INSERT OR IGNORE INTO pair
  SELECT old.id, new.id FROM previous_state AS old NOT INDEXED
  CROSS JOIN former_row ON row_id = old.block_primary_key
  CROSS JOIN new_state AS new ON new.source_uid = former_row.source_uid
  WHERE old.source_uid <> new.source_uid`;

// What holds others, such as a calendar, goes by its name.
const FIND_NAMESAKES = `
  CREATE TEMP TABLE namesake AS
  SELECT source_uid AS uid FROM former_row
  CROSS JOIN previous_state AS old USING (source_uid) CROSS JOIN new_state AS new USING (source_uid)
  WHERE old.block_primary_key <> row_id AND old.is_entry AND new.is_entry AND old.id NOT IN (SELECT old_id FROM pair)
    AND NOT EXISTS (SELECT 1 FROM previous_state AS held WHERE held.container = source_uid AND held.is_entry)`;

/**
 * One JSON array of texts for each entry, the form in which `is_another_text` takes them.
 */
const textsIn = (side: Side) => `(
  ${withTextsOf(side, "SELECT uid FROM namesake")}
  SELECT part.entry AS uid, json_group_array(own.content) AS texts
  FROM part CROSS JOIN ${side.blocks} AS own USING (id) GROUP BY part.entry)`;

/**
 * The order matters: namesakes that still say the same are dropped first, the rest fill
 * `gone_block`, and `new_block` is drawn from that by uid.
 */
const PART_NAMESAKES = [
  // An update may have brought the same entry again, under another number.
  `DELETE FROM namesake WHERE uid NOT IN (
     SELECT uid FROM ${textsIn(OLD)} AS old JOIN ${textsIn(NEW)} AS new USING (uid)
     WHERE is_another_text(old.texts, new.texts))`,
  `INSERT INTO gone_block
   ${withTextsOf(OLD, "SELECT uid FROM namesake")}
   SELECT coalesce(part.id, own.id) FROM part CROSS JOIN previous_state AS own ON own.source_uid = part.uid`,
  `INSERT INTO new_block
   SELECT new.id, TRUE FROM gone_block
   CROSS JOIN previous_state AS old USING (id) CROSS JOIN new_state AS new USING (source_uid)`,
];

const TABLES = ["pair", "gone_block", "new_block", "namesake", "renamed"];

/**
 * Where a source goes back, its history tells which row of the vault each block was, whatever both are called and say now.
 * An entry that only bears the name of one that returns makes room for it. Answers whether all blocks are known.
 */
export function adoptFormerNames(tempDb: TempDatabase): boolean {
  if (tempDb.get<{ isAnyUnknown: number }>(IS_ANY_UNKNOWN)!.isAnyUnknown) return false;
  try {
    for (const sql of CREATE_TABLES) tempDb.run(sql);
    tempDb.run("CREATE INDEX IF NOT EXISTS idx_prev_state_container ON previous_state (container)");
    // Comes before the namesakes are looked for, since an old block that has a pair can't be one
    // of them.
    tempDb.run(PAIR_BY_NUMBER);
    partNamesakes(tempDb);
    giveNewNames(tempDb);
    noteMovedEntries(tempDb);
    return true;
  } finally {
    // Runs after a failure too, when some tables may not exist yet. The `temp.` prefix keeps it
    // from dropping a table of the same name elsewhere.
    for (const table of TABLES) tempDb.run(`DROP TABLE IF EXISTS temp.${table}`);
  }
}

function partNamesakes(tempDb: TempDatabase): void {
  tempDb.run(FIND_NAMESAKES);
  if (!tempDb.get("SELECT 1 FROM namesake LIMIT 1")) return;
  // SQLite reads the text "0" as a number in a WHERE clause, so it counts as false there.
  tempDb.defineFunction("is_another_text", (before, now) =>
    isAnotherText(JSON.parse(before!), JSON.parse(now!)) ? "1" : "0",
  );
  for (const sql of PART_NAMESAKES) tempDb.run(sql);
}
