import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { PropertyChange } from "../framework/property-change.ts";
import { copyVaultBlocks } from "./copy-vault-blocks.ts";
import type { DiffMetadata } from "./diff-strategy.ts";

// Says that the text is to be parsed anew; the equal values say that the text itself stays as it is.
const PARSE_AGAIN: readonly PropertyChange[] = [{ property: "content", oldValue: null, newValue: null }];

/** Marks all blocks of a datastore as modified, so that the later stages parse them anew. */
export async function diffForReparse(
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
    JSON.stringify(PARSE_AGAIN),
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
  let processedCount = 0;
  try {
    await copyVaultBlocks<{ _id: number; source_uid: string; root_id: number | null }>(
      context,
      dbClient,
      datastoreId,
      { columns: "b._id, b.source_uid, b.root_id" },
      ({ _id, source_uid, root_id }) => {
        context.tempDb.run(
          `INSERT INTO previous_state (source_uid, content, ctime, mtime, structure_type, container, sequence,
             block_primary_key, block_root_id)
           SELECT source_uid, content, ctime, mtime, structure_type, container, sequence, ?, ?
           FROM new_state WHERE source_uid = ?`,
          _id,
          root_id,
          source_uid,
        );
        processedCount += 1;
      },
    );
  } catch (error) {
    const attributes = { datastoreId, processedCount };
    context.logger.error("Reparse diff: failed to populate previous_state", error, attributes);
    throw error;
  }
  return count(context, "SELECT COUNT(*) AS count FROM previous_state");
}

function count({ tempDb }: PipelineContext, sql: string): number {
  return tempDb.get<{ count: number }>(sql)!.count;
}
