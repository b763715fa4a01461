import { randomUUID } from "node:crypto";
import { DELETED_PROJECT_DATASOURCE } from "../../../../../shared/projects/deleted-project.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { EVENT_TYPE_IDS } from "../../../database/vault/schema/event-tables.ts";
import { deleteAllMembers } from "./project-members.ts";

/**
 * Deletes a project with its documents, and nothing that its rules name. To be called in a transaction. The project's datasource is its alone, and whatever is the project's goes with it.
 */
export function deleteProjectCascadeSync(vault: QueryConnection, projectId: number): void {
  const datastore = findProjectDatastore(vault, projectId);
  const { changes } = vault.run(
    `DELETE FROM datasource WHERE _id = (
       SELECT datastore.datasource FROM project JOIN datastore ON datastore._id = project.datastore_id
       WHERE project._id = ?)`,
    projectId,
  );
  if (changes === 0) deleteRemains(vault, projectId);
  if (datastore) noteDeletion(vault, datastore.guid);
}

/** Where its documents lie. */
export const findProjectDatastore = (vault: QueryConnection, projectId: number) =>
  vault.get<{ _id: number; guid: string }>(
    "SELECT _id, guid FROM datastore WHERE _id = (SELECT datastore_id FROM project WHERE _id = ?)",
    projectId,
  );

/** The datastores of projects that were deleted. */
export function listDeletedProjectDatastores(vault: QueryConnection): string[] {
  const sql = `
    SELECT datastore_guid AS guid FROM event_delete
    WHERE CASE WHEN json_valid(metadata) THEN metadata ->> 'datasourceName' END = ?`;
  return vault.all<{ guid: string }>(sql, DELETED_PROJECT_DATASOURCE).map(({ guid }) => guid);
}

function deleteRemains(vault: QueryConnection, projectId: number): void {
  vault.run("DELETE FROM project_scope_search_blocks WHERE project_id = ?", projectId);
  vault.run("DELETE FROM project_scope_rule WHERE project_id = ?", projectId);
  deleteAllMembers(vault, projectId);
  vault.run("DELETE FROM project WHERE _id = ?", projectId);
}

/** What its assistant has written also lies in the vault's folder, out of which a rebuild would bring it back. */
function noteDeletion(vault: QueryConnection, datastoreGuid: string): void {
  vault.run("DELETE FROM import_quality WHERE datastore_guid = ?", datastoreGuid);
  const { lastInsertRowid: eventId } = vault.run(
    "INSERT INTO event (guid, type, ctime) VALUES (?, ?, ?)",
    randomUUID(),
    EVENT_TYPE_IDS.delete,
    Date.now(),
  );
  vault.run(
    `INSERT INTO event_delete (event_id, datastore_guid, deleted_blocks, deleted_root_blocks, metadata)
     VALUES (?, ?, 0, 0, ?)`,
    eventId,
    datastoreGuid,
    JSON.stringify({ datasourceName: DELETED_PROJECT_DATASOURCE }),
  );
}
