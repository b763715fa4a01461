import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { TempDatabase } from "../../../features/import-v2/framework/temp-database.ts";
import { withVaultAttached } from "../../../features/import-v2/pipeline/read-vault-blocks.ts";

/**
 * The rows that go with the blocks which the diff deletes, each once: the vault's own rules delete along both columns.
 * What has another name afterwards stays.
 * For a temporary database that has the vault attached; takes the datastore twice.
 */
export const WITH_BLOCKS_TO_REMOVE = `
  WITH RECURSIVE renamed (_id) AS (
    SELECT block_primary_key FROM previous_state AS old
    WHERE previous_uid IS NOT NULL AND EXISTS (SELECT 1 FROM new_state WHERE source_uid = old.source_uid)
  ), doomed (_id) AS (
    SELECT old.block_primary_key FROM diff_result AS diff INDEXED BY idx_diff_result_type_source_uid
    CROSS JOIN previous_state AS old ON old.source_uid = diff.source_uid
    WHERE diff.diff_type = 'deleted' AND typeof(old.block_primary_key) = 'integer'
    UNION
    SELECT child._id FROM doomed CROSS JOIN vault.block AS child ON child.container = doomed._id
    WHERE child.datastore = ? AND child._id NOT IN (SELECT _id FROM renamed)
    UNION
    SELECT child._id FROM doomed CROSS JOIN vault.block AS child ON child.root_id = doomed._id
    WHERE child.datastore = ? AND child._id NOT IN (SELECT _id FROM renamed)
  )`;

/** An estimate: blocks that will have moved elsewhere by then count as well. */
export async function computeCascadeInclusiveDeletionCount(
  tempDb: TempDatabase,
  dbClient: WorkerDbClient,
  datastoreId: number,
): Promise<number> {
  let count = 0;
  await withVaultAttached(tempDb, dbClient, () => {
    const sql = `${WITH_BLOCKS_TO_REMOVE} SELECT COUNT(*) AS count FROM doomed`;
    count = tempDb.get<{ count: number }>(sql, datastoreId, datastoreId)!.count;
  });
  return count;
}
