import type { TempDatabase } from "../../framework/temp-database.ts";
import { joinStoredFiles, STORED_FILE_NAME } from "../../packages/join-stored-files.ts";

const RENAMED = "(SELECT previous_uid FROM previous_state WHERE previous_uid IS NOT NULL)";

const FIND_NAMESAKES = `
  SELECT source_uid AS uid FROM new_state
  WHERE source_uid IN ${RENAMED} AND source_uid NOT IN (SELECT source_uid FROM previous_state)`;

const DROP_NAMESAKES = `
  DELETE FROM new_state WHERE source_uid IN (
    WITH RECURSIVE part (uid) AS (
      ${FIND_NAMESAKES}
      UNION
      SELECT new.source_uid FROM part CROSS JOIN new_state AS new ON new.container = uid
    )
    SELECT uid FROM part
  )`;

const nameInVault = (uid: string) =>
  `coalesce((SELECT previous_uid FROM previous_state AS old WHERE old.source_uid = new_state.${uid}), ${uid})`;

const STEPS = [
  `UPDATE new_state SET source_uid = ${nameInVault("source_uid")}, container = ${nameInVault("container")}`,
  // How much a title tells of the folder, and where links lead, hangs on what lies beside them.
  `UPDATE new_state SET content = iif(instr(old.content, new_state.content), old.content, new_state.content),
     metadata = old.metadata
   FROM previous_state AS old
   WHERE old.previous_uid = new_state.source_uid AND (old.is_entry OR old.content = new_state.content)`,
  // Texts can stand below another heading now.
  `UPDATE new_state SET container = coalesce(old.previous_container, old.container)
   FROM previous_state AS old
   WHERE old.previous_uid = new_state.source_uid AND (old.is_entry OR old.is_boundary)`,
  `INSERT OR IGNORE INTO kept_file (name, source_uid)
   SELECT ${STORED_FILE_NAME}, old.previous_uid FROM previous_state AS old ${joinStoredFiles("old.metadata")}
   WHERE old.previous_uid IS NOT NULL`,
  // All new names go before any old one comes back.
  "UPDATE previous_state SET source_uid = NULL WHERE previous_uid IS NOT NULL",
  "UPDATE previous_state SET source_uid = previous_uid, previous_uid = NULL WHERE previous_uid IS NOT NULL",
  `UPDATE previous_state SET container = previous_container, previous_container = NULL
   WHERE previous_container IS NOT NULL`,
];

/**
 * Has blocks that were found again keep the names, titles and places that the vault has for them. To be called once all is taken over.
 * What the vault lacks makes room for them in an older state only: otherwise, all go by their new names where one is taken.
 */
export function giveBackNames(tempDb: TempDatabase, isOlderState: boolean): void {
  if (!tempDb.get(`SELECT 1 FROM ${RENAMED} LIMIT 1`)) return;
  if (isOlderState) tempDb.run(DROP_NAMESAKES);
  else if (tempDb.get(`${FIND_NAMESAKES} LIMIT 1`)) return;
  for (const sql of STEPS) tempDb.run(sql);
  tempDb.run("UPDATE previous_state SET folder_change = NULL WHERE folder_change IS NOT NULL");
}
