import { basename } from "node:path";
import type { TempDatabase } from "../../../../features/import-v2/framework/temp-database.ts";
import { applyBackwardDelta } from "../../../../features/import-v2/packages/history/apply-backward-delta.ts";
import { DiffStream } from "../../../../features/import-v2/packages/history/diff-stream.ts";
import { listEventsBetween } from "../../../../features/import-v2/packages/history/event-chain.ts";
import { findReconstructableTip } from "../../../../features/import-v2/packages/history/find-reconstructable-tip.ts";
import {
  type ReconstructionOptions,
  reconstructBlockState,
} from "../../../../features/import-v2/packages/history/reconstruct-block-state.ts";
import { BlockStateReconstructionError } from "../../../../features/import-v2/packages/history/reconstruction-errors.ts";
import { findNewestPackage } from "../../../../features/import-v2/packages/newest-package.ts";
import { RECOMMENDED_BATCH_SIZE } from "../../../../libs/pages.ts";
import { identifyFiles } from "./workspace-history-blocks.ts";

type WorkspaceChain = Omit<ReconstructionOptions, "targetSequence" | "formerEvents">;

interface WantedState {
  /** The event after which the files were so. */
  readonly targetSequence: number | undefined;
  /** Of the only file or folder that is wanted. */
  readonly path: string | undefined;
}

interface WorkspaceState {
  readonly tempDb: TempDatabase;
  readonly sequence: number;
}

/** Without a number, the latest state in which the wanted files were not as they are now. */
export async function rebuildWorkspaceState(
  workspace: WorkspaceChain,
  { targetSequence, path }: WantedState,
): Promise<WorkspaceState> {
  // A vault that was rebuilt knows no events of its projects, but their packages are still there.
  const newest = await findNewestPackage(workspace.datastoreDir);
  const formerEvents = newest === undefined ? [] : [Number(basename(newest))];
  const chain = { ...workspace, formerEvents };
  if (targetSequence === undefined) return goBackToOtherFiles(chain, path);
  return { tempDb: await reconstructBlockState({ ...chain, targetSequence }), sequence: targetSequence };
}

// Events don't count what nobody notices in a document, such as blank lines, and may have changed other files.
async function goBackToOtherFiles(
  chain: WorkspaceChain & Pick<ReconstructionOptions, "formerEvents">,
  path: string | undefined,
): Promise<WorkspaceState> {
  const last = findReconstructableTip(chain.vaultDb, chain.datastoreGuid) ?? chain.formerEvents?.[0] ?? 0;
  const tempDb = await reconstructBlockState({ ...chain, targetSequence: last });
  const present = identifyFiles(tempDb, path);
  const [newest, ...earlier] = await listEventsBetween({ ...chain, after: 0, last });
  const diffs = new DiffStream();
  try {
    let undone = newest!;
    for (const sequence of earlier) {
      await applyBackwardDelta(tempDb, undone, { ...chain, pageSize: RECOMMENDED_BATCH_SIZE, diffs });
      if (identifyFiles(tempDb, path) !== present) return { tempDb, sequence };
      undone = sequence;
    }
  } finally {
    await diffs.close();
  }
  throw new BlockStateReconstructionError("The files have always been as they are now");
}
