/*
 * Runs the work that frees space and keeps its state in one store for all screens. Each public
 * task goes through free(), which admits one at a time, reports the outcome and measures the
 * storage again. Tasks return an Outcome instead of notifying: a number of bytes, a sentence about
 * what went wrong, or undefined for silence. Stopping sets a flag in the store, which the tasks
 * read between their steps, and also tells the main process.
 */
import { DatastoreIpcChannel, NO_REWIND } from "../../../../shared/channels/datastore.ts";
import { formatBytes } from "../../../../shared/format-bytes.ts";
import type { ExecuteTailPruneRequest } from "../../../main/services/datastore/retention/retention-records.ts";
import { ask, askForOutcome } from "../bridge/ask.ts";
import { Store } from "../bridge/store.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { type MeasuredSource, remeasure } from "./storage-use.ts";

interface Freeing {
  readonly step: "checking" | "clearing" | "shrinking";
  /**
   * Set by stopFreeing. The work goes on until its current request returns or the next check of
   * this flag.
   */
  readonly isStopping: boolean;
}

/** Space is freed in one place at a time, whatever screen is shown. */
export const freeingStore = new Store<Freeing | null>(null);

const NOT_ALL = "Not everything could be cleared. Kestrune’s log says why.";
const NOT_SHRUNK = "The database could not be shrunk. Kestrune’s log says why.";
const BUSY = "Something else is at work in the vault. Try again when that is done.";

interface FreeingConsent {
  /** Whether earlier states may go of which there are no files. */
  readonly manifestOnlyOptIn: boolean;
  /** Whether the files of earlier imports may go, too. */
  readonly withOlderCopies: boolean;
}

/** How much was freed, or why that wasn't done. Nothing for somebody who has stopped it. */
type Outcome = number | string | undefined;

/** Removes the copies of earlier states that can be put together from the later ones, once that is proven. */
export async function freeCopies(
  vaultId: string,
  sources: readonly MeasuredSource[],
  { manifestOnlyOptIn, withOlderCopies }: FreeingConsent,
): Promise<void> {
  // A source that needs consent is left out without it, even if it has bytes to clear. One with 0
  // ready and 50 unverified bytes counts, since the check may still prove them.
  const ofStates = sources.filter(
    ({ snapshots: { needsOptIn, readyBytes, unverifiedBytes } }) =>
      readyBytes + unverifiedBytes > 0 && (manifestOnlyOptIn || !needsOptIn),
  );
  const ofFiles = sources.filter(({ spareCopyBytes }) => withOlderCopies && spareCopyBytes > 0);
  await free(vaultId, async () => {
    const outcomes: Outcome[] = [];
    if (ofStates.length > 0) outcomes.push(await clearSnapshots(vaultId, ofStates, manifestOnlyOptIn));
    for (const { guid: datastoreGuid } of ofFiles) {
      // No await lies between this check and the next set, so setting isStopping to false can't
      // wipe out a stop.
      if (freeingStore.value?.isStopping) break;
      freeingStore.set({ step: "clearing", isStopping: false });
      // One request for each source, in turn. NO_REWIND is passed because nothing was taken back
      // here; freeUndone passes a real sequence instead.
      outcomes.push(await clearFiles({ vaultId, datastoreGuid, rewindTipSequence: NO_REWIND }));
    }
    // The first problem is reported in place of the bytes, even if other steps have freed some.
    const problem = outcomes.find((outcome) => typeof outcome === "string");
    if (problem) return problem;
    // Stopped steps count as 0: outcomes of 300, 0 and undefined add up to 300.
    const freedBytes = outcomes.reduce<number>((sum, bytes) => sum + Number(bytes ?? 0), 0);
    // Someone who stopped before anything was cleared gets undefined, and so no message. Without a
    // stop, 0 bytes lead to the sentence below.
    if (freedBytes > 0 || freeingStore.value?.isStopping) return freedBytes || undefined;
    return "Nothing was cleared: the copies that are left are still needed.";
  });
}

async function clearSnapshots(
  vaultId: string,
  sources: readonly MeasuredSource[],
  manifestOnlyOptIn: boolean,
): Promise<Outcome> {
  // The check is skipped when everything is verified already. It names no sources, so it isn't
  // limited to the chosen ones.
  if (sources.some(({ snapshots }) => snapshots.unverifiedBytes > 0)) {
    freeingStore.set({ step: "checking", isStopping: false });
    const check = await askForOutcome(DatastoreIpcChannel.VERIFY_CHAINS_NOW, {});
    if (check.skippedBusy) return BUSY;
  }
  // A stop during the check has to be noticed here, before the clearing begins and the flag is set
  // anew.
  if (freeingStore.value?.isStopping) return undefined;
  freeingStore.set({ step: "clearing", isStopping: false });
  const datastoreGuids = sources.map(({ guid }) => guid);
  const { success, reclaimedBytes, errorCount, skippedCount } = await askForOutcome(
    DatastoreIpcChannel.EXECUTE_PRUNE,
    { vaultId, datastoreGuids, manifestOnlyOptIn },
  );
  // Tested before success, so that skipped sources are explained as busy and not as a failure.
  if (skippedCount > 0) return BUSY;
  return success && errorCount === 0 ? reclaimedBytes : NOT_ALL;
}

/** Clears what a source no longer needs since it went back. */
export async function freeUndone(
  vaultId: string,
  { guid: datastoreGuid }: MeasuredSource,
  { rewindSequence: rewindTipSequence, needsOptIn }: NonNullable<MeasuredSource["undone"]>,
): Promise<void> {
  // needsOptIn serves as the consent: where it is true, FreeUndoneDialog isn't ready until its box
  // is ticked.
  const request = { vaultId, datastoreGuid, rewindTipSequence, manifestOnlyOptIn: needsOptIn };
  await free(vaultId, () => clearFiles(request));
}

async function clearFiles(request: ExecuteTailPruneRequest): Promise<Outcome> {
  const { success, refusal, errorCount, reclaimedBytes } = await askForOutcome(
    DatastoreIpcChannel.EXECUTE_TAIL_PRUNE,
    request,
  );
  // A stop isn't a problem, so it has to be caught before the other refusals are put into words.
  if (refusal === "stopped") return undefined;
  // A refusal without a sentence of its own is told as busy.
  if (refusal) return REFUSALS[refusal] ?? BUSY;
  return success && errorCount === 0 ? reclaimedBytes : NOT_ALL;
}

/** Writes the vault's database anew, so that it takes no more than it needs. */
export async function shrinkDatabase(vaultId: string): Promise<void> {
  const shrink = async (): Promise<Outcome> => {
    const { vacuumed, reason, reclaimedBytes, requiredBytes, availableBytes } = await askForOutcome(
      DatastoreIpcChannel.OPTIMIZE_STORAGE,
      {},
    );
    // The size can come out larger than before; a negative difference is reported as 0.
    if (vacuumed) return Math.max(reclaimedBytes, 0);
    if (reason === "busy") return BUSY;
    if (reason === "insufficient-disk") {
      return `There is no room for that: it needs ${formatBytes(requiredBytes)}, and ${formatBytes(availableBytes)} are free.`;
    }
    // Reached when nothing was rewritten for any other reason. After a stop that is expected and
    // stays silent.
    return freeingStore.value?.isStopping ? undefined : NOT_SHRUNK;
  };
  await free(vaultId, shrink, "shrinking");
}

/** What is cleared is gone; the rest stays. */
export async function stopFreeing(): Promise<void> {
  // Set before the request, so the tasks see it at their next check. With nothing running the
  // value stays null.
  freeingStore.set((freeing) => freeing && { ...freeing, isStopping: true });
  await ask(DatastoreIpcChannel.STOP_PRUNE, {});
}

const REFUSALS: Readonly<Record<string, string>> = {
  "rewind-changed": "The source has changed since. Look at what can be freed now.",
  "multiple-rewinds": "The source has gone back more than once. What was taken back then stays.",
  "datastore-deleting": "The source is being deleted.",
};

async function free(
  vaultId: string,
  work: () => Promise<Outcome>,
  step: Freeing["step"] = "clearing",
): Promise<void> {
  // A second call ends here without a message. The check and the set below have no await between
  // them, so two calls can't both get through.
  if (freeingStore.value) return;
  freeingStore.set({ step, isStopping: false });
  try {
    const outcome = await work();
    // Tested by type and not by truth, so that 0 bytes is still reported as a result.
    if (typeof outcome === "number") notify("success", `Freed ${formatBytes(outcome)}`);
    else if (outcome) notify("warning", outcome);
  } catch (error) {
    notify("error", `The space could not be freed. ${explainBriefly(error)}`);
  } finally {
    // Cleared after failures too, or no space could be freed again in this window. The measuring
    // follows in any case, since a part may have been cleared before an error.
    freeingStore.set(null);
    await remeasure(vaultId);
  }
}
