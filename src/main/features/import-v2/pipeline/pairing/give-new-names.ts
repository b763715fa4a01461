import { nameOfGone } from "../../blocks/rename-blocks.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";

const FIND_NEW_NAMES = `
  CREATE TEMP TABLE renamed AS
  SELECT old.id, old.source_uid AS old_uid, new.source_uid AS new_uid
  FROM pair CROSS JOIN previous_state AS old ON old.id = old_id CROSS JOIN new_state AS new ON new.id = new_id`;

// Of what is gone, but whose name another block bears now.
const FREE_TAKEN_NAMES = `
  INSERT INTO renamed
  SELECT old.id, old.source_uid, ${nameOfGone("old")}
  FROM renamed CROSS JOIN previous_state AS old ON old.source_uid = renamed.new_uid
  WHERE old.id NOT IN (SELECT old_id FROM pair)`;

// The same, though no other block of the vault takes it.
const FREE_NAMES_OF_NAMESAKES = `
  INSERT INTO renamed
  SELECT old.id, old.source_uid, ${nameOfGone("old")}
  FROM new_block CROSS JOIN new_state AS new USING (id) CROSS JOIN previous_state AS old USING (source_uid)
  WHERE has_namesake AND new.id NOT IN (SELECT new_id FROM pair)
    AND old.id IN (SELECT id FROM gone_block) AND old.id NOT IN (SELECT old_id FROM pair)`;

/** Some blocks have got a new name before. */
export const GIVE_NAMES = [
  `UPDATE previous_state SET previous_container = coalesce(previous_container, container), container = new_uid
   FROM renamed WHERE container = old_uid`,
  // All old names go before any new one comes: many pass from one block to the next.
  `UPDATE previous_state SET previous_uid = coalesce(previous_uid, source_uid), source_uid = NULL
   FROM renamed WHERE renamed.id = previous_state.id`,
  "UPDATE previous_state SET source_uid = new_uid FROM renamed WHERE renamed.id = previous_state.id",
];

const STEPS = [
  FIND_NEW_NAMES,
  "CREATE INDEX temp.idx_renamed_old ON renamed (old_uid)",
  FREE_TAKEN_NAMES,
  FREE_NAMES_OF_NAMESAKES,
  ...GIVE_NAMES,
];

/** Calls the blocks of the vault by the names that their source has for them now. */
export function giveNewNames(tempDb: TempDatabase): void {
  for (const sql of STEPS) tempDb.run(sql);
}
