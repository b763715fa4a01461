/*
 * Keeps one small JSON file per running commit in the datastore folder, so that a later process
 * can tell how far the commit came. A commit writes its marker, moves it from phase to phase and
 * deletes it at the end; reconciling reads whatever markers remain. Markers are replaced
 * atomically, and the fault points come after the write, so a simulated crash finds the phase
 * already recorded.
 */
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { type CommitMarker, type CommitPhase, parseCommitMarker } from "./commit-marker.ts";
import { DATASTORE_EVENT_SCHEMA_VERSION } from "./datastore-trace-event.ts";
import { listFolder } from "./event-folders.ts";
import { appendDatastoreEvent } from "./event-trace.ts";
import { faultInjector } from "./fault-injector.ts";
import { FAULT_LABELS, type FaultLabel } from "./fault-labels.ts";

// Whoever commits holds the datastore's writer lock.

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.commit-journal");

/**
 * Must match what markerPath builds, or written markers would not be found again.
 */
const MARKER_NAME = /^\.import-commit-.+\.json$/;

/**
 * Partial because "predecessor-rewritten" has no fault point; passFaultPoint does nothing for it.
 */
const FAULT_POINTS: Partial<Record<CommitPhase, FaultLabel>> = {
  starting: FAULT_LABELS.PHASE_STARTING_MARKER_WRITTEN,
  "resources-written": FAULT_LABELS.PHASE_RESOURCES_WRITTEN_MARKER,
  "new-manifest-written": FAULT_LABELS.PHASE_NEW_MANIFEST_MARKER,
  "index-written": FAULT_LABELS.PHASE_INDEX_WRITTEN_MARKER,
};

export async function writeCommitMarker(datastoreDir: string, marker: CommitMarker): Promise<void> {
  const { importId, phase, newEventSequence } = marker;
  await AtomicOperations.atomicWrite(markerPath(datastoreDir, importId), JSON.stringify(marker));
  log.debug("Wrote commit marker", { importId, phase, newEventSequence });
  passFaultPoint(phase);
}

/** Called when the step that the phase names is safely on disk. */
export async function updateCommitPhase(
  datastoreDir: string,
  importId: string,
  phase: CommitPhase,
): Promise<void> {
  const path = markerPath(datastoreDir, importId);
  const marker = parseCommitMarker(await readFile(path, "utf8"));
  if (!marker) {
    throw new Error(`updateCommitPhase: marker for importId=${importId} is missing or invalid at ${path}`);
  }
  // The file name alone isn't proof: content that belongs to another import is refused before
  // anything is written.
  if (marker.importId !== importId) {
    const found = `expected=${importId} got=${marker.importId}`;
    throw new Error(`updateCommitPhase: marker importId mismatch (${found})`);
  }
  // Changes the phase alone; the sequences, startedAt and writeModel stay as the commit first
  // wrote them, since reconciling depends on them.
  await AtomicOperations.atomicWrite(path, JSON.stringify({ ...marker, phase }));
  log.debug("Updated commit marker phase", { importId, phase });
  // Follows the marker write, so the trace doesn't announce a phase that the marker has yet to
  // reach.
  await appendDatastoreEvent(datastoreDir, {
    type: "commit-phase-advanced",
    schemaVersion: DATASTORE_EVENT_SCHEMA_VERSION,
    ts: new Date().toISOString(),
    importId,
    phase,
    newEventSequence: marker.newEventSequence,
  });
  passFaultPoint(phase);
}

/** What interrupted commits, or one that is still at work, have left. */
export async function readAllCommitMarkers(datastoreDir: string): Promise<CommitMarker[]> {
  const markers: CommitMarker[] = [];
  for (const file of await listFolder(datastoreDir)) {
    if (!MARKER_NAME.test(file)) continue;
    // Caught per file, so one unreadable marker is logged and the others are still returned.
    try {
      const marker = parseCommitMarker(await readFile(join(datastoreDir, file), "utf8"));
      if (marker) markers.push(marker);
      else log.warn("Commit marker file malformed; skipping", { file });
    } catch (error) {
      log.warn("Failed to read commit marker file; skipping", { file, error: messageOf(error) });
    }
  }
  return markers;
}

export async function deleteCommitMarker(datastoreDir: string, importId: string): Promise<void> {
  // With force, deleting a marker that is already gone succeeds.
  await rm(markerPath(datastoreDir, importId), { force: true });
}

function passFaultPoint(phase: CommitPhase): void {
  const label = FAULT_POINTS[phase];
  if (label) faultInjector.maybeThrow(label);
}

function markerPath(datastoreDir: string, importId: string): string {
  return join(datastoreDir, `.import-commit-${importId}.json`);
}
