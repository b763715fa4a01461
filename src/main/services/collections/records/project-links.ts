/*
 * Keeps the links between collections and projects, one row for each pair, and lists them for one
 * collection or for all. Both lists are ordered by the time of linking, so a link that is deleted
 * and made again moves to the front.
 */
import type { LinkedProject } from "../../../../../shared/collections/collection-record.ts";
import type { ProjectLink } from "../../../../../shared/collections/collection-results.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

/** A link that is there already keeps its time. */
export function insertProjectLink(vault: QueryConnection, collectionId: number, projectId: number): void {
  const sql = `
    INSERT INTO vault_collection_project (project_id, collection_id, linked_at) VALUES (?, ?, ?)
    ON CONFLICT (project_id, collection_id) DO NOTHING`;
  // The values follow the columns, project first, while the parameters have the collection first.
  // Both are numbers, so the type checker wouldn't notice a swap.
  vault.run(sql, projectId, collectionId, Date.now());
}

export function deleteProjectLink(vault: QueryConnection, collectionId: number, projectId: number): void {
  // A pair that isn't linked matches no row, and nothing happens.
  const sql = "DELETE FROM vault_collection_project WHERE project_id = ? AND collection_id = ?";
  vault.run(sql, projectId, collectionId);
}

/** The last linked first. */
export function listLinkedProjects(vault: QueryConnection, collectionId: number): LinkedProject[] {
  // The inner join passes over links whose project has no row; listProjectLinks doesn't join and
  // would still give them.
  const sql = `
    SELECT project._id, project.guid, project.name, project.status, link.linked_at AS linkedAt
    FROM vault_collection_project AS link JOIN project ON project._id = link.project_id
    WHERE link.collection_id = ? ORDER BY link.linked_at DESC`;
  return vault.all(sql, collectionId);
}

/** Of all collections, the last linked first. */
export const listProjectLinks = (vault: QueryConnection): ProjectLink[] =>
  vault.all(`
    SELECT collection_id AS collectionId, project_id AS projectId
    FROM vault_collection_project ORDER BY linked_at DESC`);
