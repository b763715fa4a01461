/*
 * Keeps the marker of each rewind as a JSON file in the datastore's folder, named by import id, so
 * that its progress outlives the process. A marker is written once, written again with another
 * phase as steps are done, and deleted at the end. Reading them all passes over bad files with a
 * warning, whereas advancing a bad marker throws.
 */
import { readFile, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { listFolder } from "../../../features/import-v2/packages/event-folders.ts";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { pathExists } from "../../../libs/path-exists.ts";
import { parseRewindCommitMarker, type RewindCommitMarker, type RewindCommitPhase } from "./rewind-marker.ts";

const log = OTelLoggerFactory.getLogger("kestrune.datastore.rewind-journal");

/** Of the journals' file names, and of those of their drafts. */
export const REWIND_COMMIT_PREFIX = ".rewind-commit-";

export async function writeRewindCommitMarker(
  datastoreDir: string,
  marker: RewindCommitMarker,
): Promise<void> {
  const { importId, phase, newEventSequence } = marker;
  const path = markerPath(datastoreDir, importId);
  // Writing over an existing marker would lose the phase that its rewind has reached.
  if (await pathExists(path)) {
    throw new Error(`writeRewindCommitMarker: a marker already exists for importId=${importId} at ${path}`);
  }
  await AtomicOperations.atomicWrite(path, JSON.stringify(marker));
  log.debug("Wrote rewind commit marker", { importId, phase, newEventSequence });
}

/** Called when the step that the phase names is safely done. */
export async function advanceRewindCommitPhase(
  datastoreDir: string,
  importId: string,
  phase: RewindCommitPhase,
): Promise<void> {
  const path = markerPath(datastoreDir, importId);
  // The file is read afresh and `phase` alone replaced. The order of phases isn't checked here, so
  // the caller has to go forward.
  const marker = parseRewindCommitMarker(await readFile(path, "utf8"));
  if (!marker) {
    throw new Error(
      `advanceRewindCommitPhase: marker for importId=${importId} is missing or invalid at ${path}`,
    );
  }
  await AtomicOperations.atomicWrite(path, JSON.stringify({ ...marker, phase }));
  log.debug("Advanced rewind commit marker phase", { importId, phase });
}

/** Also those that can't be read. */
export async function listRewindCommitMarkerFiles(datastoreDir: string): Promise<string[]> {
  const names = await listFolder(datastoreDir);
  // The ending is tested too, because drafts share the prefix.
  return names.filter((name) => name.startsWith(REWIND_COMMIT_PREFIX) && name.endsWith(".json"));
}

/** What interrupted rewinds, or one that is still at work, have left. */
export async function readAllRewindCommitMarkers(datastoreDir: string): Promise<RewindCommitMarker[]> {
  const markers: RewindCommitMarker[] = [];
  for (const file of await listRewindCommitMarkerFiles(datastoreDir)) {
    // Inside the loop, so that one unreadable file doesn't hide the other markers.
    try {
      const marker = parseRewindCommitMarker(await readFile(join(datastoreDir, file), "utf8"));
      // Later steps build folder paths from the guid, so it has to be the name of the very folder
      // the marker lies in. Text that doesn't parse gives null and fails the same test.
      if (marker?.datastoreGuid === basename(datastoreDir)) markers.push(locate(marker, datastoreDir));
      else log.warn("Rewind commit marker file malformed; skipping", { file });
    } catch (error) {
      log.warn("Failed to read rewind commit marker file; skipping", { file, error: messageOf(error) });
    }
  }
  return markers;
}

export async function deleteRewindCommitMarker(datastoreDir: string, importId: string): Promise<void> {
  // With `force` a missing file is no error, so the deletion may be repeated.
  await rm(markerPath(datastoreDir, importId), { force: true });
}

/** The vault may have been moved since, or come from elsewhere. */
function locate(marker: RewindCommitMarker, datastoreDir: string): RewindCommitMarker {
  const { derivedStateClearPlan: plan } = marker;
  if (!plan) return marker;
  // Keeps the file name and changes the folder: `/old/ds/.rewind-reaugment-1.sqlite` read in
  // `/new/ds` becomes `/new/ds/.rewind-reaugment-1.sqlite`.
  const reaugmentTempDbPath = join(datastoreDir, basename(plan.reaugmentTempDbPath));
  return { ...marker, derivedStateClearPlan: { ...plan, reaugmentTempDbPath } };
}

function markerPath(datastoreDir: string, importId: string): string {
  return join(datastoreDir, `${REWIND_COMMIT_PREFIX}${importId}.json`);
}
