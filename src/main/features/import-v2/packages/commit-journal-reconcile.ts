/*
 * Brings a datastore back to a settled state after commits or package merges were cut short. It
 * first looks without the lock whether there is anything to do; if so, it takes the writer lock,
 * puts back the packages caught in a merge and settles one commit marker after the other. The
 * phase in a marker decides the direction: before the new manifest is written the commit is
 * undone, from then on it is finished. A marker is deleted after its work has succeeded, so a
 * crash or an error on the way leaves it for the next run.
 */
import { rm } from "node:fs/promises";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { deleteCommitMarker, readAllCommitMarkers } from "./commit-journal.ts";
import type { CommitMarker, CommitPhase } from "./commit-marker.ts";
import { acquireDatastoreLock, type DatastoreLockHandle, LockBusyError } from "./datastore-write-lock.ts";
import { eventPackageDir } from "./event-folders.ts";
import { isCommittedEvent } from "./is-committed-event.ts";
import { completeRenameForwardManifests, returnMovedFiles } from "./rename-forward-commit.ts";
import { findInterruptedMerges, restoreInterruptedMerges } from "./restore-interrupted-merges.ts";
import { writeIndexFromEvents } from "./write-index-from-events.ts";

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.commit-journal.reconcile");

export interface CommitReconcileOutcome {
  readonly importId: string;
  readonly phaseAtCrash: CommitPhase;
  /** Deferred while somebody else works on the datastore. */
  readonly outcome: "rolled-back" | "completed" | "deferred";
}

/** Ends or undoes the commits that were interrupted. Throws for a datastore whose files contradict its journal. */
export async function reconcileDatastoreCommitJournals(
  datastoreDir: string,
): Promise<CommitReconcileOutcome[]> {
  const found = await readAllCommitMarkers(datastoreDir);
  const merges = await findInterruptedMerges(datastoreDir);
  // Leaves before the lock is asked for, so a datastore with nothing interrupted is merely read.
  if (found.length + merges.length === 0) return [];
  const lock = await acquireUnlessBusy(datastoreDir);
  if (!lock) {
    log.warn("Deferred reconciliation — datastore lock busy", { datastoreDir, markerCount: found.length });
    return [
      ...found.map(({ importId, phase }) => defer(importId, phase)),
      // A package is merged into its event when the attachments are complete.
      ...merges.map((event) => defer(`merge-${event}`, "index-written")),
    ];
  }
  try {
    await restoreInterruptedMerges(datastoreDir);
    const outcomes: CommitReconcileOutcome[] = [];
    // Read again: a commit may have ended just before the lock was free.
    for (const marker of await readAllCommitMarkers(datastoreDir)) {
      const { importId, phase, newEventSequence } = marker;
      log.info("Reconciling commit marker", { datastoreDir, importId, phase, newEventSequence });
      const outcome = await reconcileCommitMarker(datastoreDir, marker);
      await deleteCommitMarker(datastoreDir, importId);
      outcomes.push({ importId, phaseAtCrash: phase, outcome });
    }
    return outcomes;
  } finally {
    await lock.release();
  }
}

function defer(importId: string, phaseAtCrash: CommitPhase): CommitReconcileOutcome {
  return { importId, phaseAtCrash, outcome: "deferred" };
}

async function acquireUnlessBusy(datastoreDir: string): Promise<DatastoreLockHandle | undefined> {
  try {
    return await acquireDatastoreLock(datastoreDir, { importId: `reconcile-${Date.now()}-${process.pid}` });
  } catch (error) {
    // A busy lock means waiting for another run; other errors go to the caller.
    if (error instanceof LockBusyError) return undefined;
    throw error;
  }
}

async function reconcileCommitMarker(
  datastoreDir: string,
  marker: CommitMarker,
): Promise<"rolled-back" | "completed"> {
  switch (marker.phase) {
    case "starting":
    case "resources-written":
      await rollBack(datastoreDir, marker);
      return "rolled-back";
    case "new-manifest-written":
      // A marker without writeModel counts as rename-forward here: its files were moved, so the
      // earlier events' manifests have to be completed too.
      if (marker.writeModel !== "copy-forward") await completeRenameForwardManifests(datastoreDir, marker);
      await writeIndexFromEvents(datastoreDir);
      return "completed";
    case "predecessor-rewritten":
      await writeIndexFromEvents(datastoreDir);
      return "completed";
    // Nothing is left to do except the deletion of the marker, which the caller sees to.
    case "index-written":
      return "completed";
  }
}

async function rollBack(datastoreDir: string, marker: CommitMarker): Promise<void> {
  const { newEventSequence } = marker;
  // Then this commit was undone before, and only its marker could not be deleted: a later one has taken the number.
  if (await isCommittedEvent(datastoreDir, newEventSequence)) return;
  // Moved files have no other copy, so they must go back before the folder is removed with
  // whatever is still in it.
  if (marker.writeModel !== "copy-forward") await returnMovedFiles(datastoreDir, marker);
  // With force, a folder that was never made is no error, as after a crash right at "starting".
  await rm(eventPackageDir(datastoreDir, newEventSequence), { recursive: true, force: true });
}
