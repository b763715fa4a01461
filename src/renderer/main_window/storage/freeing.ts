import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import type {
  ExecutePruneResponse,
  ExecuteTailPruneResponse,
  VerifyChainsNowResponse,
} from "../../../main/services/datastore/retention/retention-records.ts";
import { ask } from "../bridge/ask.ts";
import { Store } from "../bridge/store.ts";
import { formatBytes } from "../formats/numbers.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { type MeasuredSource, remeasure } from "./storage-use.ts";

interface Freeing {
  readonly step: "checking" | "clearing";
  readonly isStopping: boolean;
}

/** Space is freed in one place at a time, whatever screen is shown. */
export const freeingStore = new Store<Freeing | null>(null);

const BUSY = "Something else is at work in the vault. Try again when that is done.";

/** Removes the copies of earlier states that can be put together from the later ones, once that is proven. */
export async function freeSnapshots(
  vaultId: string,
  sources: readonly MeasuredSource[],
  manifestOnlyOptIn: boolean,
): Promise<void> {
  const wanted = sources.filter(({ snapshots }) => manifestOnlyOptIn || !snapshots.needsOptIn);
  await free(vaultId, async () => {
    if (wanted.some(({ snapshots }) => snapshots.unverifiedBytes > 0)) {
      freeingStore.set({ step: "checking", isStopping: false });
      const check = await ask<VerifyChainsNowResponse>(DatastoreIpcChannel.VERIFY_CHAINS_NOW, {});
      if (check.skippedBusy) return BUSY;
    }
    if (freeingStore.value?.isStopping) return undefined;
    freeingStore.set({ step: "clearing", isStopping: false });
    const datastoreGuids = wanted.map(({ guid }) => guid);
    const { success, prunedCount, reclaimedBytes, errorCount } = await ask<ExecutePruneResponse>(
      DatastoreIpcChannel.EXECUTE_PRUNE,
      { vaultId, datastoreGuids, manifestOnlyOptIn },
    );
    if (!success || errorCount > 0) return "Not everything could be cleared. Kestrune’s log says why.";
    if (prunedCount === 0) return "Nothing was cleared: the copies that are left are still needed.";
    return reclaimedBytes;
  });
}

/** Clears what a source no longer needs since it went back. */
export async function freeUndone(
  vaultId: string,
  { guid: datastoreGuid }: MeasuredSource,
  { rewindSequence: rewindTipSequence, needsOptIn }: NonNullable<MeasuredSource["undone"]>,
): Promise<void> {
  await free(vaultId, async () => {
    const { success, refusal, errorCount, reclaimedBytes } = await ask<ExecuteTailPruneResponse>(
      DatastoreIpcChannel.EXECUTE_TAIL_PRUNE,
      { vaultId, datastoreGuid, rewindTipSequence, manifestOnlyOptIn: needsOptIn },
    );
    if (refusal) return REFUSALS[refusal] ?? BUSY;
    if (!success || errorCount > 0) return "Not everything could be cleared. Kestrune’s log says why.";
    return reclaimedBytes;
  });
}

/** What is cleared is gone; the rest stays. */
export async function stopFreeing(): Promise<void> {
  freeingStore.set((freeing) => freeing && { ...freeing, isStopping: true });
  await ask(DatastoreIpcChannel.STOP_PRUNE, {});
}

const REFUSALS: Readonly<Record<string, string>> = {
  "rewind-changed": "The source has changed since. Look at what can be freed now.",
  "multiple-rewinds": "The source has gone back more than once. What was taken back then stays.",
  "datastore-deleting": "The source is being deleted.",
};

/** The work gives how much it has freed, or why it hasn't. */
async function free(vaultId: string, work: () => Promise<number | string | undefined>): Promise<void> {
  if (freeingStore.value) return;
  freeingStore.set({ step: "clearing", isStopping: false });
  try {
    const outcome = await work();
    if (typeof outcome === "number") notify("success", `Freed ${formatBytes(outcome)}`);
    else if (outcome) notify("warning", outcome);
  } catch (error) {
    notify("error", `The space could not be freed. ${explainBriefly(error)}`);
  } finally {
    freeingStore.set(null);
    await remeasure(vaultId);
  }
}
