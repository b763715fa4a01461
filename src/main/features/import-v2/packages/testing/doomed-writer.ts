// Started by tests as a process of its own, which is killed at a point of the write path:
//   node doomed-writer.ts commit|reconcile|compact DATASTORE-FOLDER FAULT-LABEL
// The commit adds event 2: it keeps the files of event 1 and has a new one.
import { createHash } from "node:crypto";
import { copyFileSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { buildResourceManifestV2, type MaterializedResource } from "../build-resource-manifest.ts";
import { deleteCommitMarker, updateCommitPhase, writeCommitMarker } from "../commit-journal.ts";
import { reconcileDatastoreCommitJournals } from "../commit-journal-reconcile.ts";
import { acquireDatastoreLock } from "../datastore-write-lock.ts";
import { eventResourcesFolder, resourceIndexPath } from "../event-folders.ts";
import { faultInjector } from "../fault-injector.ts";
import { processPendingCompactions } from "../process-pending-compactions.ts";
import { loadResourceIndex, mergeIndexEntries, saveResourceIndex } from "../resource-index.ts";

const [task, datastoreDir = "", killAt] = process.argv.slice(2);

faultInjector.maybeThrow = (label) => {
  if (label === killAt) process.kill(process.pid, "SIGKILL");
};

if (task === "commit") await commit();
if (task === "reconcile") await reconcileDatastoreCommitJournals(datastoreDir);
if (task === "compact") await processPendingCompactions(datastoreDir);

async function commit(): Promise<void> {
  const importId = "doomed";
  const lock = await acquireDatastoreLock(datastoreDir, { importId });
  const index = await loadResourceIndex(resourceIndexPath(datastoreDir));
  await writeCommitMarker(datastoreDir, {
    schemaVersion: "kestrune.commit-journal.v1",
    importId,
    newEventSequence: 2,
    predecessorEventSequence: 1,
    resurrectSourceEventSequences: [],
    phase: "starting",
    startedAt: new Date().toISOString(),
    writeModel: "copy-forward",
  });

  const folder = eventResourcesFolder(datastoreDir, 2);
  mkdirSync(folder, { recursive: true });
  const kept = Object.entries(index.entries).map(([hashFilename, entry]): MaterializedResource => {
    copyFileSync(join(eventResourcesFolder(datastoreDir, 1), hashFilename), join(folder, hashFilename));
    return { ...entry, hashFilename, referencedBy: "", materialization: "unchanged" };
  });
  const hashFilename = `${createHash("sha256").update("new").digest("hex")}.txt`;
  writeFileSync(join(folder, hashFilename), "new");
  const added = { originalName: "new.txt", resourceType: "document", sizeBytes: 3, referencedBy: "" };
  const results = [...kept, { ...added, hashFilename, materialization: "added" } as const];
  await updateCommitPhase(datastoreDir, importId, "resources-written");

  const manifest = buildResourceManifestV2({
    importId,
    newEventSequence: 2,
    previousEventSequence: 1,
    results,
    lost: [],
    resurrectedHashes: new Set(),
    previousManifest: null,
    classification: { added: [added], repair: [], unchanged: kept, resurrect: [] },
  });
  writeFileSync(join(folder, "manifest.json"), JSON.stringify(manifest));
  await updateCommitPhase(datastoreDir, importId, "new-manifest-written");

  const entries = mergeIndexEntries({ existingEntries: index.entries, results, newEventSequence: 2 });
  await saveResourceIndex(resourceIndexPath(datastoreDir), { ...index, entries });
  await updateCommitPhase(datastoreDir, importId, "index-written");
  await deleteCommitMarker(datastoreDir, importId);
  await lock.release();
}
