import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { TempDatabase } from "../../../features/import-v2/framework/temp-database.ts";
import { evaluateMassDeletionGuard as evaluateImportGuard } from "../../../features/import-v2/pipeline/mass-deletion-guard.ts";
import { computeCascadeInclusiveDeletionCount } from "./blocks-to-remove.ts";
import type { UnconfirmedRewind } from "./rewind-outcome.ts";

export interface RewindConfirmation {
  readonly acknowledgeMassDeletion?: boolean;
}

export interface PlannedRewind {
  readonly tempDb: TempDatabase;
  readonly dbClient: WorkerDbClient;
  readonly datastoreId: number;
  readonly targetSequence: number;
  readonly tipSequence: number;
  readonly confirmation?: RewindConfirmation | undefined;
}

/** How much of the datastore a rewind would remove. */
export async function measureDeletions({
  tempDb,
  dbClient,
  datastoreId,
}: Pick<PlannedRewind, "tempDb" | "dbClient" | "datastoreId">) {
  const { previousCount } = tempDb.get<{ previousCount: number }>(
    "SELECT COUNT(*) AS previousCount FROM previous_state",
  )!;
  const cascadeInclusiveCount = await computeCascadeInclusiveDeletionCount(tempDb, dbClient, datastoreId);
  const { blocked } = evaluateImportGuard({ plannedDeletions: cascadeInclusiveCount, previousCount });
  return { previousCount, cascadeInclusiveCount, isWipeScale: blocked };
}

/** Has the user confirm a rewind that would remove most of the datastore. */
export async function evaluateMassDeletionGuard(
  rewind: PlannedRewind,
  labeledDeletions: number,
): Promise<{ readonly status: "proceed" } | UnconfirmedRewind> {
  const { targetSequence, tipSequence, confirmation } = rewind;
  if (labeledDeletions <= 0 || confirmation?.acknowledgeMassDeletion === true) return { status: "proceed" };
  const { previousCount, cascadeInclusiveCount, isWipeScale } = await measureDeletions(rewind);
  if (!isWipeScale) return { status: "proceed" };
  return {
    status: "confirmation-required",
    cascadeInclusiveCount,
    previousCount,
    targetSequence,
    sourceTipSequence: tipSequence,
    reason:
      `Rewinding datastore to event ${targetSequence} (from tip ${tipSequence}) will delete approximately ` +
      `${cascadeInclusiveCount} of ${previousCount} live blocks (cascade-inclusive estimate). This is a wipe-scale ` +
      "deletion and requires explicit confirmation. Re-invoke with confirm.acknowledgeMassDeletion = true to proceed. " +
      `Surviving blocks keep their identity; blocks added after event ${targetSequence} are removed.`,
  };
}
