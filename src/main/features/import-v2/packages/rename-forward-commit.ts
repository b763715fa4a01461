/*
 * Settles an interrupted commit that moved files between event folders, in one of two directions.
 * Going back, files in the new event's folder are renamed into the folders of the earlier events
 * whose manifests claim them, and no manifest changes. Going forward, the new event's manifest is
 * read and checked, then the names it took over are dropped from the earlier manifests, and no
 * file moves. Both directions take the event numbers from the commit marker.
 */
import { readFile, rename } from "node:fs/promises";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { CommitMarker } from "./commit-marker.ts";
import { eventResourcesFolder, listFolder } from "./event-folders.ts";
import { faultInjector } from "./fault-injector.ts";
import { FAULT_LABELS } from "./fault-labels.ts";
import { ReconciliationCorruptionError } from "./reconciliation-corruption-error.ts";
import {
  parseResourceManifest,
  type ResourceManifest,
  type ResourceManifestV2,
  readResourceManifestText,
  resourceManifestPath,
} from "./resource-manifest.ts";
import { rewriteResourceManifest } from "./rewrite-resource-manifest.ts";

// Commits used to move the files of earlier events into the new one. Today they copy them, but a datastore may
// still hold the marker of an interrupted commit of the old kind.

const log = OTelLoggerFactory.getLogger("kestrune.import-v2.commit-journal.reconcile");

/** Gives earlier events back what was moved out of them, before the folder of the new event is deleted. */
export async function returnMovedFiles(datastoreDir: string, marker: CommitMarker): Promise<void> {
  const newFolder = eventResourcesFolder(datastoreDir, marker.newEventSequence);
  // Holds the names not yet given back. Each return takes its name out, so a file goes to the
  // first event that claims it and isn't renamed twice.
  const moved = new Set(await listFolder(newFolder));
  // A null predecessor becomes an empty array that flat removes: predecessor 4 with sources 2 and
  // 3 gives 4, 2, 3, and null gives 2, 3.
  for (const source of [marker.predecessorEventSequence ?? [], marker.resurrectSourceEventSequences].flat()) {
    const text = await readResourceManifestText(datastoreDir, source);
    if (text === undefined) continue;
    const folder = eventResourcesFolder(datastoreDir, source);
    const present = new Set(await listFolder(folder));
    for (const name of claimedFiles(parseResourceManifest(text))) {
      // The order of the two tests matters: a name that the earlier event still has is skipped
      // before delete runs, so it stays available to a later source, and the file in place isn't
      // overwritten. After an interruption, names already returned are found here as present, and
      // a second pass goes on with the rest.
      if (present.has(name) || !moved.delete(name)) continue;
      await rename(join(newFolder, name), join(folder, name));
    }
  }
}

/**
 * Entries marked as retained are left out. An entry without a materialization field counts as
 * claimed.
 */
function claimedFiles({ resources }: ResourceManifest): string[] {
  return Object.entries(resources)
    .filter(([, resource]) => !("materialization" in resource && resource.materialization === "retained"))
    .map(([name]) => name);
}

/** Has the manifests of earlier events no longer claim what was moved out of them. */
export async function completeRenameForwardManifests(
  datastoreDir: string,
  marker: CommitMarker,
): Promise<void> {
  const { newEventSequence, predecessorEventSequence, resurrectSourceEventSequences } = marker;
  // Read before anything is rewritten, so an unusable manifest of the new event leaves the earlier
  // ones as they were.
  const { resources, changeSet } = await readNewEventManifest(datastoreDir, marker);
  const unchanged = Object.keys(resources).filter((name) => resources[name]?.materialization === "unchanged");
  // Only what this very event brought back: for new event 9, a lost entry with resurrectedAt 9 is
  // dropped from the sources, one with 6 is not.
  const revived = changeSet.lost
    .filter(({ resurrectedAt }) => resurrectedAt === newEventSequence)
    .map(({ hashFilename }) => hashFilename);

  faultInjector.maybeThrow(FAULT_LABELS.RECONCILE_BEFORE_REWRITE);
  const rewrite = (eventSequence: number, dropHashes: readonly string[]) =>
    rewriteManifestWithoutHashes(datastoreDir, eventSequence, new Set(dropHashes), newEventSequence);
  if (predecessorEventSequence !== null) await rewrite(predecessorEventSequence, unchanged);
  for (const source of resurrectSourceEventSequences) await rewrite(source, revived);
  faultInjector.maybeThrow(FAULT_LABELS.RECONCILE_AFTER_REWRITE);
}

async function readNewEventManifest(datastoreDir: string, marker: CommitMarker): Promise<ResourceManifestV2> {
  const corruption = (detail: string, cause?: unknown) =>
    new ReconciliationCorruptionError(datastoreDir, marker, detail, { cause });
  const path = resourceManifestPath(datastoreDir, marker.newEventSequence);
  // A missing file is corruption here too, whereas an earlier event without a manifest is just
  // passed over.
  const text = await readFile(path, "utf8").catch((error) => {
    const failure = `N+1 manifest unreadable at ${path}: ${messageOf(error)}`;
    throw corruption(`new-manifest-written phase but ${failure}`, error);
  });
  let manifest: ResourceManifest;
  try {
    manifest = parseResourceManifest(text);
  } catch (error) {
    throw corruption(`N+1 manifest failed schema validation: ${messageOf(error)}`, error);
  }
  if (manifest.schemaVersion === "kestrune.resource-manifest.v2") return manifest;
  throw corruption(`N+1 manifest is not v2 (schemaVersion=${manifest.schemaVersion})`);
}

async function rewriteManifestWithoutHashes(
  datastoreDir: string,
  eventSequence: number,
  dropHashes: ReadonlySet<string>,
  supersededBy: number,
): Promise<void> {
  const manifestPath = resourceManifestPath(datastoreDir, eventSequence);
  const text = await readResourceManifestText(datastoreDir, eventSequence);
  if (text === undefined) return;
  let manifest: ResourceManifest;
  try {
    manifest = parseResourceManifest(text);
  } catch (error) {
    // The unreadable manifest stays as it is and the other events still get their turn. In
    // returnMovedFiles the same parse error is thrown instead.
    log.warn("Skipping manifest rewrite — parse failed", { manifestPath, error: messageOf(error) });
    return;
  }
  // A v2 manifest is also told which event supersedes the dropped names. The other form just loses
  // the entries and gets a new time.
  const rewritten =
    manifest.schemaVersion === "kestrune.resource-manifest.v2"
      ? rewriteResourceManifest(manifest, { dropHashes, mode: "removed", supersededBy })
      : {
          ...manifest,
          generatedAt: new Date().toISOString(),
          resources: Object.fromEntries(
            Object.entries(manifest.resources).filter(([name]) => !dropHashes.has(name)),
          ),
        };
  await AtomicOperations.atomicWrite(manifestPath, JSON.stringify(rewritten));
}
