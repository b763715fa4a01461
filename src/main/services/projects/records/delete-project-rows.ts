import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { deleteAllMembers } from "./project-members.ts";

/**
 * Deletes a project with its documents, and nothing that its rules name. To be called in a transaction. The project's
 * datasource is its alone, and whatever is the project's goes with it.
 */
export function deleteProjectCascadeSync(vault: QueryConnection, projectId: number): void {
  const { changes } = vault.run(
    `DELETE FROM datasource WHERE _id = (
       SELECT datastore.datasource FROM project JOIN datastore ON datastore._id = project.datastore_id
       WHERE project._id = ?)`,
    projectId,
  );
  if (changes === 0) deleteRemains(vault, projectId);
}

function deleteRemains(vault: QueryConnection, projectId: number): void {
  vault.run("DELETE FROM project_scope_search_blocks WHERE project_id = ?", projectId);
  vault.run("DELETE FROM project_scope_rule WHERE project_id = ?", projectId);
  deleteAllMembers(vault, projectId);
  vault.run("DELETE FROM project WHERE _id = ?", projectId);
}
