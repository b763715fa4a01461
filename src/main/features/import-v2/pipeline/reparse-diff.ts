import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { DiffMetadata } from "./diff-strategy.ts";
import { readVaultBlocks } from "./read-vault-blocks.ts";
import { READ_ANEW } from "./repairs/repair-mark.ts";

/** Marks all blocks of a datastore as modified, so that the later stages parse them anew. */
export async function executeReparseMode(
  context: PipelineContext,
  dbClient: WorkerDbClient,
): Promise<DiffMetadata> {
  const { tempDb, logger, refs } = context;
  const { datastoreId } = refs;
  if (datastoreId === undefined)
    throw new Error("datastoreId not available in context refs for reparse diff");
  logger.info("Reparse mode: marking all blocks as modified", { datastoreId });
  context.emitProgress(0, "Preparing blocks for reparsing");
  dropRepeatedBlocks(context);
  const totalBlocks = await tempDb.getNewStateCount();
  context.emitProgress(20, `Marking ${totalBlocks} blocks as modified`);

  context.emitProgress(40, "Loading previous state");
  const previousStateCount = await populateReparsePreviousState(context, dbClient, datastoreId);

  context.emitProgress(60, "Creating diff results");
  tempDb.run(
    `INSERT INTO diff_result (source_uid, diff_type, changes)
     SELECT source_uid, 'modified', ? FROM new_state ORDER BY source_uid`,
    JSON.stringify([READ_ANEW]),
  );
  const rootBlocks = count(context, "SELECT COUNT(*) AS count FROM new_state WHERE container IS NULL");
  logger.info("Reparse mode: diff complete", { totalBlocks, rootBlocks, previousStateCount });
  context.emitProgress(100, `Marked ${totalBlocks} blocks for reparsing`);
  return { stats: { added: 0, modified: totalBlocks, deleted: 0, unchanged: 0 }, isNewDatastore: false };
}

// Later stages find a block by its `source_uid`: the first would get the text of the others that share it.
function dropRepeatedBlocks({ tempDb }: PipelineContext): void {
  tempDb.run(`
    DELETE FROM new_state WHERE EXISTS (
      SELECT 1 FROM new_state AS earlier
      WHERE earlier.source_uid = new_state.source_uid AND earlier.id < new_state.id
    )`);
}

async function populateReparsePreviousState(
  context: PipelineContext,
  dbClient: WorkerDbClient,
  datastoreId: number,
): Promise<number> {
  const countPrevious = () => count(context, "SELECT COUNT(*) AS count FROM previous_state");
  try {
    await readVaultBlocks(
      context,
      dbClient,
      datastoreId,
      `INSERT INTO previous_state (source_uid, content, ctime, mtime, structure_type, container, sequence,
         block_primary_key, block_root_id)
       SELECT new.source_uid, new.content, new.ctime, new.mtime, new.structure_type, new.container, new.sequence,
         b._id, b.root_id
       FROM vault.block AS b INDEXED BY idx_block_datastore
       CROSS JOIN new_state AS new ON new.source_uid = b.source_uid
       WHERE b.datastore = ? AND b._id > ? AND b._id <= ?
       ORDER BY b._id`,
    );
  } catch (error) {
    const attributes = { datastoreId, processedCount: countPrevious() };
    context.logger.error("Reparse diff: failed to populate previous_state", error, attributes);
    throw error;
  }
  return countPrevious();
}

function count({ tempDb }: PipelineContext, sql: string): number {
  return tempDb.get<{ count: number }>(sql)!.count;
}
