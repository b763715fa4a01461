import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { chunksOf } from "../../libs/chunks-of.ts";
import { deleteVec0Row, listVec0Tables } from "./semantic/vec0-table.ts";

const GUIDS_PER_STATEMENT = 500;

/** Takes the texts of removed blocks out of every search. Answers how many entries changed. */
export function markEmbeddingsStale(connection: QueryConnection, canonicalGuids: readonly string[]): number {
  if (canonicalGuids.length === 0) return 0;
  return connection.transaction(() => {
    const updated_at = Date.now();
    let changed = 0;
    for (const guids of chunksOf(canonicalGuids, GUIDS_PER_STATEMENT)) {
      const update = connection.compose
        .updateTable("semantic_items")
        .set({ embedding_state: "stale", updated_at })
        .where("canonical_guid", "in", guids);
      changed += connection.run(update).changes;
    }
    return changed;
  });
}

/** Removes the texts of removed blocks with their vectors. Answers how many entries went. */
export function deleteEmbeddingsByGuids(
  connection: QueryConnection,
  canonicalGuids: readonly string[],
): number {
  if (canonicalGuids.length === 0) return 0;
  const vectorTables = listVec0Tables(connection);
  const { compose } = connection;
  return connection.transaction(() => {
    let deleted = 0;
    for (const guids of chunksOf(canonicalGuids, GUIDS_PER_STATEMENT)) {
      const items = connection.all<{ id: number }>(
        compose.selectFrom("semantic_items").select("id").where("canonical_guid", "in", guids),
      );
      for (const table of vectorTables) {
        for (const { id } of items) deleteVec0Row(connection, table, id);
      }
      deleted += connection.run(
        compose.deleteFrom("semantic_items").where("canonical_guid", "in", guids),
      ).changes;
    }
    return deleted;
  });
}
