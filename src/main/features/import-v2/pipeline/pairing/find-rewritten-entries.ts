import type { TempDatabase } from "../../framework/temp-database.ts";

const FIND_ENTRIES = `
  CREATE TEMP TABLE rewritten_entry AS
  WITH RECURSIVE above (uid) AS (
    SELECT new.container FROM new_state AS new NOT INDEXED CROSS JOIN previous_state AS old USING (source_uid)
    WHERE NOT new.is_entry AND new.content <> old.content AND new.container IS NOT NULL
    UNION
    SELECT block.container FROM above CROSS JOIN new_state AS block ON block.source_uid = above.uid
    WHERE NOT block.is_entry AND block.container IS NOT NULL
  )
  SELECT source_uid AS entry FROM above CROSS JOIN new_state AS block ON block.source_uid = above.uid WHERE is_entry`;

/**
 * Lists the entries with texts that say something else under the same name. If these are only numbered, a text that was
 * moved to another place gives its name to the next one. Answers whether there are any.
 */
export function findRewrittenEntries(tempDb: TempDatabase): boolean {
  tempDb.run(FIND_ENTRIES);
  return tempDb.get("SELECT 1 FROM rewritten_entry LIMIT 1") !== undefined;
}
