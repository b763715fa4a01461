import type { TempDatabase } from "../../framework/temp-database.ts";
import { checksumOf } from "./checksum-of.ts";

const checksumIn = (block: string) =>
  `iif(json_valid(${block}.metadata), ${checksumOf(`${block}.metadata`)}, NULL)`;

const FIND_ENTRIES = `
  CREATE TEMP TABLE rewritten_entry AS
  WITH RECURSIVE above (uid) AS (
    SELECT iif(new.is_entry, new.source_uid, new.container)
    FROM new_state AS new NOT INDEXED CROSS JOIN previous_state AS old USING (source_uid)
    WHERE new.content <> old.content
      OR new.is_entry AND new.metadata <> old.metadata AND ${checksumIn("new")} <> ${checksumIn("old")}
    UNION
    SELECT block.container FROM above CROSS JOIN new_state AS block ON block.source_uid = above.uid
    WHERE NOT block.is_entry
  )
  SELECT source_uid AS entry FROM above CROSS JOIN new_state AS block ON block.source_uid = above.uid WHERE is_entry`;

/**
 * Lists the entries that say something else under the same name, be it in their texts or in themselves. If texts are only
 * numbered, one that was moved to another place gives its name to the next one. Answers whether there are any.
 */
export function findRewrittenEntries(tempDb: TempDatabase): boolean {
  tempDb.run(FIND_ENTRIES);
  return tempDb.get("SELECT 1 FROM rewritten_entry LIMIT 1") !== undefined;
}
