import { randomUUID } from "node:crypto";
import { rmdir } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import type { WorkerDbClient } from "../../../../database/worker/worker-db-client.ts";
import { chooseTemporaryFolder } from "../../../../features/import-v2/orchestration/choose-temporary-folder.ts";
import type { WorkspaceHistoryPage } from "./workspace-history-blocks.ts";

export interface WorkspaceHistory extends WorkspaceHistoryPage {
  /** The event after which the files were so. */
  readonly targetSequence: number;
}

const ParamsSchema = z.object({
  datastoreGuid: z.string(),
  datastoreId: z.int(),
  datastoreDir: z.string(),
  rootId: z.int(),
  targetSequence: z.int().optional(),
  path: z.string().optional(),
  limit: z.int(),
  maxBytesPerBlock: z.int(),
});

/**
 * Tells what lay in a workspace's folder after an earlier event, or before its last change where none is named. Or tells why
 * that can't be known any more.
 */
export async function readWorkspaceHistory(
  { db: vaultDb }: WorkerDbClient,
  params: unknown,
): Promise<WorkspaceHistory | { readonly declined: string }> {
  const { rootId, targetSequence, limit, maxBytesPerBlock, path, ...datastore } = ParamsSchema.parse(params);
  const [{ ImportFolders }, { TempDbManager }, states, errors, blocks] = await Promise.all([
    import("../../../../features/import-v2/framework/import-folders.ts"),
    import("../../../../features/import-v2/framework/temp-db-manager.ts"),
    import("./rebuild-workspace-state.ts"),
    import("../../../../features/import-v2/packages/history/reconstruction-errors.ts"),
    import("./workspace-history-blocks.ts"),
  ]);
  const temporaryFolder = chooseTemporaryFolder();
  await new ImportFolders(temporaryFolder).removeLeftovers([]);
  // Named like those of imports, so that one whose process was killed is found.
  const tempDir = join(temporaryFolder, `import-${randomUUID()}.${process.pid}`);
  const tempDbManager = new TempDbManager({ tempDir });
  try {
    const chain = { ...datastore, vaultDb, tempDbManager, regionScope: { rootId } };
    const state = await states.rebuildWorkspaceState(chain, { targetSequence, path });
    return {
      targetSequence: state.sequence,
      ...blocks.readWorkspaceHistoryBlocks(state.tempDb, { path, limit, maxBytesPerBlock }),
    };
  } catch (error) {
    if (error instanceof errors.BlockStateReconstructionError) return { declined: error.message };
    throw error;
  } finally {
    await tempDbManager.closeAll().catch(() => {});
    await rmdir(tempDir).catch(() => {});
  }
}
