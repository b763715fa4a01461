import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { RECOMMENDED_BATCH_SIZE } from "../../../../libs/pages.ts";
import type { EventStoreReader } from "../../../../services/event-store/event-store-reader.ts";
import type { RegionScope } from "../../framework/region-scope.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";
import type { TempDbManager } from "../../framework/temp-db-manager.ts";
import { applyBackwardDelta } from "./apply-backward-delta.ts";
import type { Cancellation } from "./cancellation.ts";
import type { DiffPageReader, DiffRecord } from "./diff-page.ts";
import { DiffStream } from "./diff-stream.ts";
import { listEventsBetween } from "./event-chain.ts";
import { findReconstructableTip } from "./find-reconstructable-tip.ts";
import { followNumbers, isNumberedHere, nameRebuiltState } from "./follow-numbers.ts";
import { BlockStateReconstructionError } from "./reconstruction-errors.ts";
import { seedNewestState } from "./seed-newest-state.ts";

export interface ReconstructionOptions {
  readonly datastoreGuid: string;
  /** The datastore's row in the vault. */
  readonly datastoreId: number;
  /** The event after which the datastore had the wanted state. */
  readonly targetSequence: number;
  readonly vaultDb: QueryConnection;
  readonly datastoreDir: string;
  readonly tempDbManager: TempDbManager;
  readonly eventStoreReader?: EventStoreReader | null;
  /** How many changes are read and undone at a time. */
  readonly pageSize?: number;
  readonly diffPageReader?: DiffPageReader;
  /** Limits what is taken from the vault, when the newest event has no snapshot. */
  readonly regionScope?: RegionScope;
  readonly signal?: Cancellation;
  /** From before the vault was rebuilt, which knows nothing of them. The latest comes first. */
  readonly formerEvents?: readonly number[];
}

const log = OTelLoggerFactory.getLogger("kestrune.datastore.reconstruction");

/**
 * Rebuilds the blocks of a datastore as they were after an earlier event, by undoing what came later. They stand in the
 * `new_state` of a temporary database, and the rows that they had in `former_row`. The caller closes it through the
 * manager. To be called in a thread.
 */
export async function reconstructBlockState(options: ReconstructionOptions): Promise<TempDatabase> {
  const { datastoreGuid, datastoreId, targetSequence, tempDbManager } = options;
  const { pageSize = RECOMMENDED_BATCH_SIZE } = options;
  const tip = findTip(options);
  log.info("Reconstructing block-state", { datastoreGuid, datastoreId, targetSequence, tip, pageSize });
  const tempDb = await tempDbManager.create(nameRebuiltState(datastoreGuid, targetSequence));
  const diffs = new DiffStream();
  try {
    const last = await seedNewestState(tempDb, tip, options);
    for (const eventSequence of await listEventsBetween({ ...options, after: targetSequence, last })) {
      const areOwn = await isNumberedHere({ ...options, eventSequence });
      const onChange = (undone: readonly DiffRecord[]) => followNumbers(tempDb, undone, { areOwn });
      await applyBackwardDelta(tempDb, eventSequence, { ...options, pageSize, diffs, onChange });
    }
    return tempDb;
  } catch (error) {
    await tempDbManager.close(tempDb.importId, true).catch(() => {});
    throw error;
  } finally {
    await diffs.close();
  }
}

function findTip({
  datastoreGuid,
  eventStoreReader,
  formerEvents,
  targetSequence,
  vaultDb,
}: ReconstructionOptions): number {
  const tip = findReconstructableTip(vaultDb, datastoreGuid, eventStoreReader) ?? formerEvents?.[0] ?? null;
  if (tip === null) {
    throw new BlockStateReconstructionError(
      `No reconstructable tip for datastore '${datastoreGuid}': no event with an on-disk package.`,
    );
  }
  if (targetSequence > tip) {
    throw new BlockStateReconstructionError(
      `targetSequence ${targetSequence} exceeds tip ${tip} for datastore '${datastoreGuid}'.`,
    );
  }
  if (targetSequence < 1) {
    throw new BlockStateReconstructionError(
      `targetSequence ${targetSequence} is invalid (must be >= 1) for datastore '${datastoreGuid}'.`,
    );
  }
  return tip;
}
