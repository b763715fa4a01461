import { randomUUID } from "node:crypto";
import { rmdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { z } from "zod";
import type { WorkerDbClient } from "../../../../database/worker/worker-db-client.ts";
import type { WorkspaceHistoryPage } from "./workspace-history-blocks.ts";

const ParamsSchema = z.object({
  datastoreGuid: z.string(),
  datastoreId: z.int(),
  datastoreDir: z.string(),
  rootId: z.int(),
  targetSequence: z.int(),
  limit: z.int(),
  maxBytesPerBlock: z.int(),
});

const TEMPORARY_FOLDER = join(tmpdir(), "kestrune-workspace-history");

/** Tells what lay in a workspace's folder after an earlier event, or why that can't be known any more. */
export async function readWorkspaceHistory(
  { db: vaultDb }: WorkerDbClient,
  params: unknown,
): Promise<WorkspaceHistoryPage | { readonly declined: string }> {
  const { rootId, limit, maxBytesPerBlock, ...target } = ParamsSchema.parse(params);
  const [{ ImportFolders }, { TempDbManager }, { reconstructBlockState }, errors, blocks] = await Promise.all(
    [
      import("../../../../features/import-v2/framework/import-folders.ts"),
      import("../../../../features/import-v2/framework/temp-db-manager.ts"),
      import("../../../../features/import-v2/packages/history/reconstruct-block-state.ts"),
      import("../../../../features/import-v2/packages/history/reconstruction-errors.ts"),
      import("./workspace-history-blocks.ts"),
    ],
  );
  await new ImportFolders(TEMPORARY_FOLDER).removeLeftovers([]);
  // Named like those of imports, so that one whose process was killed is found.
  const tempDir = join(TEMPORARY_FOLDER, `import-${randomUUID()}.${process.pid}`);
  const tempDbManager = new TempDbManager({ tempDir });
  try {
    const tempDb = await reconstructBlockState({
      ...target,
      vaultDb,
      tempDbManager,
      regionScope: { rootId },
    });
    return blocks.readWorkspaceHistoryBlocks(tempDb, { limit, maxBytesPerBlock });
  } catch (error) {
    if (error instanceof errors.BlockStateReconstructionError) return { declined: error.message };
    throw error;
  } finally {
    await tempDbManager.closeAll().catch(() => {});
    await rmdir(tempDir).catch(() => {});
  }
}
