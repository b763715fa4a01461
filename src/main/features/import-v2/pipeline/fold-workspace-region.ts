import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { PluginBlockOutput } from "../framework/plugin-block-output.ts";
import {
  assertWorkspaceRegionBlock,
  parseWorkspaceRootProjectGuid,
  toWorkspaceRegionBlocks,
  type WorkspaceRootSeat,
} from "../shared/workspace-region.ts";

export type BlockSequence = Iterable<PluginBlockOutput> | AsyncIterable<PluginBlockOutput>;

/** An import of a project's workspace folder fills the workspace's tree; all other blocks stay as they are. */
export async function maybeFoldWorkspaceRegion(
  blocks: BlockSequence,
  context: PipelineContext,
  vault: WorkerDbClient,
): Promise<BlockSequence> {
  const { regionScope } = context.refs;
  if (!regionScope || context.input.datasourceName !== "filesystem") return blocks;
  const { rootId } = regionScope;
  const seat = resolveWorkspaceRootSeat(rootId, vault);
  const walk: PluginBlockOutput[] = [];
  for await (const block of blocks) {
    context.cancellationToken.throwIfCancelled();
    walk.push(block);
  }
  const region = toWorkspaceRegionBlocks(walk, seat);
  region.forEach(assertWorkspaceRegionBlock);
  context.logger.info("[TransformationStage] Folded filesystem walk into workspace-fs region", {
    rootId,
    walkBlocks: walk.length,
    regionBlocks: region.length,
  });
  return region;
}

function resolveWorkspaceRootSeat(rootId: number, vault: WorkerDbClient): WorkspaceRootSeat {
  const [row] = vault.executeSync("SELECT source_uid, ctime FROM block WHERE _id = ?", [rootId]).rows;
  const projectGuid = row && parseWorkspaceRootProjectGuid(row.source_uid as string);
  if (!projectGuid) {
    throw new ImportError(
      ImportErrorCode.INVALID_INPUT,
      `Region-scoped filesystem import could not resolve a workspace_root for rootId ${rootId}; refusing to fold (the seated workspace root must exist before the first fold).`,
    );
  }
  return { projectGuid, createdAt: row.ctime as number };
}
