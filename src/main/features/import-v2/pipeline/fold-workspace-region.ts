import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { PluginBlockOutput } from "../framework/plugin-block-output.ts";
import {
  assertWorkspaceRegionBlock,
  buildWorkspaceRootSourceUid,
  namespaceWorkspaceUid,
  parseWorkspaceRootProjectGuid,
  toWorkspaceRegionBlocks,
  WORKSPACE_SOURCE_UID_PREFIX,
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
  const walkRoot = walk.find(({ container }) => container === null);
  renameParts(context, walkRoot?.source_uid, buildWorkspaceRootSourceUid(seat.projectGuid));
  if (walkRoot) keepFilesOfFormerFolders(context, vault, rootId, walkRoot.source_uid);
  context.logger.info("[TransformationStage] Folded filesystem walk into workspace-fs region", {
    rootId,
    walkBlocks: walk.length,
    regionBlocks: region.length,
  });
  return region;
}

/**
 * After its folder was lost, or on another computer, a workspace gets a new one. That doesn't know the files of the former
 * one, of which the vault may have the only copy.
 */
function keepFilesOfFormerFolders(
  { tempDb }: PipelineContext,
  vault: WorkerDbClient,
  rootId: number,
  walkRootUid: string,
): void {
  const ownBeginning = `${namespaceWorkspaceUid(walkRootUid)}/`;
  const { rows } = vault.executeSync(
    "SELECT source_uid FROM block WHERE container = ? AND substr(source_uid, 1, ?) <> ?",
    [rootId, ownBeginning.length, ownBeginning],
  );
  for (const { source_uid } of rows) tempDb.insertUnreadSync({ uid: source_uid as string });
}

/** What the walk could and could not read is told under the names that its blocks had. */
function renameParts({ tempDb }: PipelineContext, walkRootUid = "", workspaceRootUid: string): void {
  tempDb.run(
    "UPDATE source_part SET name = iif(name = ? AND kind = 'block', ?, ? || name)",
    walkRootUid,
    workspaceRootUid,
    WORKSPACE_SOURCE_UID_PREFIX,
  );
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
