/*
 * Carries out the file side of an import as a fixed chain of phases: load the index, sort the
 * import's files by where they can come from, copy them into the new event, then write its
 * manifest and after that the index. Results pass from phase to phase through private fields, so
 * the order in run() is binding. A commit marker records how far the work has come, and recorded
 * file effects let it be taken back. The index is the turning point: until it is written, it still
 * leads to the earlier events.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { AtomicOperations } from "../../../filesystem/atomic/atomic-operations.ts";
import { isInside } from "../../../filesystem/guards/is-inside.ts";
import { makeFolderWithin } from "../../../filesystem/guards/make-folder-within.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import type { EffectInput } from "../framework/import-effect.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { ResourceReference } from "../framework/resource-reference.ts";
import type { TempDatabase } from "../framework/temp-database.ts";
import { buildResourceManifestV2 } from "./build-resource-manifest.ts";
import {
  type ClassifierResource,
  classifyResources,
  type ResourceClassification,
} from "./classify-resources.ts";
import { deleteCommitMarker, updateCommitPhase, writeCommitMarker } from "./commit-journal.ts";
import { COMMIT_JOURNAL_SCHEMA_VERSION, type CommitPhase } from "./commit-marker.ts";
import {
  COMPACTION_SCHEMA_VERSION,
  compactionMarkerPath,
  writeCompactionMarker,
} from "./compaction-marker.ts";
import { eventResourcesFolder, listFolder, resourceIndexPath } from "./event-folders.ts";
import { faultInjector } from "./fault-injector.ts";
import { FAULT_LABELS } from "./fault-labels.ts";
import { identifyResource, sizeOf } from "./identify-resource.ts";
import { isWholeFile } from "./is-whole-file.ts";
import { findPredecessorEvent, type PredecessorEvent } from "./predecessor-event.ts";
import { preflightFolder } from "./preflight-event.ts";
import { recordResourceCommit } from "./record-resource-commit.ts";
import { buildResourceDiff, type ResourceCommitTelemetry } from "./resource-diff.ts";
import { contentOf } from "./resource-file-name.ts";
import {
  loadResourceIndex,
  mergeIndexEntries,
  RESOURCE_INDEX_SCHEMA_VERSION,
  type ResourceIndex,
  ResourceIndexIntegrityError,
  saveResourceIndex,
} from "./resource-index.ts";
import { RESOURCE_MANIFEST_FILE_NAME } from "./resource-manifest.ts";
import { type MaterializedReference, ResourceMaterializer } from "./resource-materializer.ts";
import { writeIndexFromEvents } from "./write-index-from-events.ts";

export interface ResourceCommit {
  readonly context: PipelineContext;
  readonly resources?: readonly ResourceReference[] | undefined;
  readonly datastoreGuid: string;
  readonly newEventSequence: number;
  /** The datastore's package folder. */
  readonly datastoreDir: string;
  readonly newEventResourcesDir: string;
  /**
   * If false and there are no resources, the commit ends after making the folder.
   */
  readonly pluginSupportsResources: boolean;
}

export interface ResourceCopyResult {
  readonly reference: ResourceReference;
  readonly hashFilename: string;
  /**
   * A file that couldn't be stored has no result at all, so this is never false.
   */
  readonly copied: true;
  readonly sizeBytes: number;
  /** The event before has it, too. */
  readonly isKnown: boolean;
}

/**
 * Gives a new event of a datastore all files that its import refers to, be it from the import's source or from earlier
 * events. Earlier events keep their copies until the event's package is committed: then `compactCommittedEvent`
 * removes them. The caller holds the datastore's writer lock all the while. One coordinator serves one commit.
 */
export class CommitCoordinator {
  readonly #commit: ResourceCommit;
  readonly #context: PipelineContext;
  readonly #tempDb: TempDatabase | undefined;
  readonly #indexPath: string;
  readonly #manifestPath: string;

  #resourceIndex: ResourceIndex | null = null;
  #indexRebuiltOnOpen = false;
  #predecessor: PredecessorEvent | null = null;
  #classifierResources: ClassifierResource[] = [];
  /**
   * Shared with the materializer, so it has to be filled in place and not replaced. Of several
   * references to the same stored name the last one stays.
   */
  readonly #refByHash = new Map<string, ResourceReference>();
  #classification: ResourceClassification | null = null;
  readonly #materializer: ResourceMaterializer;
  #newIndexSize = 0;
  #newIndexBytes = 0;

  constructor(commit: ResourceCommit) {
    const { context, datastoreDir, newEventResourcesDir } = commit;
    this.#commit = commit;
    this.#context = context;
    this.#tempDb = context.tempDb;
    this.#indexPath = resourceIndexPath(datastoreDir);
    this.#manifestPath = join(newEventResourcesDir, RESOURCE_MANIFEST_FILE_NAME);
    this.#materializer = new ResourceMaterializer(context, newEventResourcesDir, this.#refByHash);
  }

  /**
   * Each phase relies on what earlier ones left in the fields: index, predecessor and inputs must
   * be there before classify(), and the classification before the start marker, which names the
   * events to resurrect from. An error between the start marker and finalize() goes to the caller
   * and leaves the marker in place.
   */
  async run(): Promise<ResourceCopyResult[]> {
    const { resources = [], pluginSupportsResources, datastoreDir, newEventResourcesDir } = this.#commit;
    await makeFolderWithin(datastoreDir, newEventResourcesDir);
    if (resources.length === 0 && !pluginSupportsResources) return [];
    await this.runPreflight();
    await this.loadIndex();
    await this.discoverPredecessor();
    await this.buildClassifierInputs();
    await this.classify();
    await this.writeStartMarker();
    await this.materializeUnchanged();
    await this.materializeResurrect();
    await this.materializeFresh();
    await this.advanceToResourcesWritten();
    await this.writeNewManifest();
    await this.writeIndex();
    await this.finalize();
    this.stashTelemetry();
    return this.#materialized.map(({ reference, hashFilename, copied, sizeBytes, materialization }) => {
      // After a way back, the files of the present state still lie in older events.
      const wasThere = this.#predecessor?.manifest?.resources[hashFilename] !== undefined;
      // A file read from the source also counts as known if that source lies in the datastore
      // itself. A resurrected one otherwise does only if the previous manifest lists it under the
      // same name, as with a retained entry.
      const isKnown =
        materialization === "unchanged" ||
        (materialization === "resurrect" && wasThere) ||
        isInside(datastoreDir, reference.sourcePath);
      return { reference, hashFilename, copied, sizeBytes, isKnown };
    });
  }

  requireClassification(): ResourceClassification {
    if (this.#classification) return this.#classification;
    throw new Error("[CommitCoordinator] classify() must run before later phases");
  }

  /**
   * Without a temporary database nothing is recorded, and the files can't be taken back through
   * it.
   */
  async recordFileEffect(effect: EffectInput): Promise<void> {
    await this.#tempDb?.recordEffect(effect);
  }

  async runPreflight(): Promise<void> {
    await preflightFolder(this.#context, this.#commit.newEventResourcesDir);
    faultInjector.maybeThrow(FAULT_LABELS.PREFLIGHT_DONE);
  }

  async loadIndex(): Promise<void> {
    try {
      this.#resourceIndex = await loadResourceIndex(this.#indexPath);
    } catch (error) {
      // A damaged or missing index can be made anew from the events. Another failure, such as a
      // refused read, says nothing about the index, and replacing it then could destroy a good
      // one.
      if (!(error instanceof ResourceIndexIntegrityError) && !hasErrorCode(error, "ENOENT")) throw error;
      await this.rebuildIndexFromDatastore();
    }
  }

  async rebuildIndexFromDatastore(): Promise<void> {
    this.#indexRebuiltOnOpen = true;
    this.#resourceIndex = await writeIndexFromEvents(this.#commit.datastoreDir);
  }

  async discoverPredecessor(): Promise<void> {
    const { datastoreDir, newEventSequence } = this.#commit;
    this.#predecessor = await findPredecessorEvent(datastoreDir, newEventSequence, this.#context);
  }

  async buildClassifierInputs(): Promise<void> {
    for (const reference of this.#commit.resources ?? []) {
      const { isIdentified, ...resource } = await identifyResource(reference, this.#context);
      // Resources that couldn't be identified are classified all the same but stay out of the map,
      // so #listFiles never drops a stored file on their account.
      if (isIdentified) this.#refByHash.set(resource.hashFilename, resource.opaqueRef);
      this.#classifierResources.push(resource);
    }
  }

  async classify(): Promise<void> {
    const { manifest = null, eventSequence = null } = this.#predecessor ?? {};
    const filesByOwner = await this.#listFilesOfOwners();
    // Without a predecessor the set of present files is empty, so nothing can be unchanged, and
    // without a previous manifest nothing is resurrected either.
    this.#classification = classifyResources({
      currentResources: this.#classifierResources,
      previousManifest: manifest,
      previousEventSequence: eventSequence,
      predecessorFilesPresent: (eventSequence !== null && filesByOwner.get(eventSequence)) || new Set(),
      resourceIndex: this.#resourceIndex,
      resurrectCandidatePresence: filesByOwner,
    });
  }

  /**
   * Goes to disk before the first file is copied, so that a process that dies later leaves a trace
   * of the unfinished commit.
   */
  async writeStartMarker(): Promise<void> {
    await writeCommitMarker(this.#commit.datastoreDir, {
      schemaVersion: COMMIT_JOURNAL_SCHEMA_VERSION,
      importId: this.#context.importId,
      newEventSequence: this.#commit.newEventSequence,
      predecessorEventSequence: this.#predecessor?.eventSequence ?? null,
      resurrectSourceEventSequences: [...this.requireClassification().resurrectSourceEventSequences],
      phase: "starting",
      startedAt: new Date().toISOString(),
      writeModel: "copy-forward",
    });
  }

  async materializeUnchanged(): Promise<void> {
    const folder = eventResourcesFolder(this.#commit.datastoreDir, this.#commit.newEventSequence - 1);
    await this.#materializer.copyForward(this.requireClassification().unchanged, "unchanged", () => folder);
  }

  async materializeResurrect(): Promise<void> {
    const { resurrect } = this.requireClassification();
    await this.#materializer.copyForward(resurrect, "resurrect", ({ sourceEventSequence }) =>
      eventResourcesFolder(this.#commit.datastoreDir, sourceEventSequence),
    );
  }

  async materializeFresh(): Promise<void> {
    // Both kinds are read from the import's source. They are kept apart so that the results tell a
    // new file from one that the previous event should have had.
    const { added, repair } = this.requireClassification();
    await this.#materializer.copyFresh(added, "added");
    await this.#materializer.copyFresh(repair, "repair");
  }

  async advanceToResourcesWritten(): Promise<void> {
    // The phase may only say that the files are written once the materializer has nothing left
    // pending, so the flush comes first.
    await this.#materializer.flush();
    faultInjector.maybeThrow(FAULT_LABELS.RESOURCES_COPIED);
    await this.#advanceTo("resources-written");
  }

  async writeNewManifest(): Promise<void> {
    const classification = this.requireClassification();
    const path = this.#manifestPath;
    const manifest = buildResourceManifestV2({
      importId: this.#context.importId,
      newEventSequence: this.#commit.newEventSequence,
      previousEventSequence: this.#predecessor?.eventSequence ?? null,
      results: this.#materialized,
      lost: classification.lost,
      resurrectedHashes: new Set(classification.resurrect.map(({ hashFilename }) => hashFilename)),
      previousManifest: this.#predecessor?.manifest ?? null,
      classification,
    });
    await AtomicOperations.atomicWrite(path, JSON.stringify(manifest, null, 2));
    const newState = { path, type: "resource_manifest", resourceCount: this.#materialized.length };
    await this.recordFileEffect({ effectType: "file_create", targetId: path, filePath: path, newState });
    // Up to here the index still points to the earlier events, so an import that dies now can be
    // dropped.
    faultInjector.maybeThrow(FAULT_LABELS.N1_MANIFEST_WRITTEN);
    await this.#advanceTo("new-manifest-written");
  }

  async writeIndex(): Promise<void> {
    const { datastoreGuid, newEventSequence } = this.#commit;
    const path = this.#indexPath;
    // Has to be read before saveResourceIndex replaces the file, as a rollback puts these bytes
    // back.
    const oldBytesBase64 = await readAsBase64(path);
    const { unchanged, resurrect } = this.requireClassification();
    // Entries of files that this import doesn't refer to stay, which is how a later import can
    // resurrect them. formerNames leads from the new name to the one held before: a file kept as
    // .bin and now called .dwg leaves one entry, not two.
    const entries = mergeIndexEntries({
      existingEntries: this.#resourceIndex?.entries ?? {},
      results: this.#materialized,
      formerNames: new Map([...unchanged, ...resurrect].map((file) => [file.hashFilename, file.heldAs])),
      newEventSequence,
    });
    const { entryCount } = await saveResourceIndex(path, {
      schemaVersion: RESOURCE_INDEX_SCHEMA_VERSION,
      datastoreGuid,
      generatedAt: new Date().toISOString(),
      entries,
    });
    const newBytesBase64 = await readAsBase64(path);
    this.#newIndexSize = entryCount;
    // The length of the decoded bytes, not of the text: "QUI=" has 4 characters but gives 2.
    this.#newIndexBytes = Buffer.byteLength(newBytesBase64, "base64");
    await this.recordFileEffect({
      effectType: "file_replace",
      targetId: path,
      filePath: path,
      previousState: { oldBytesBase64 },
      newState: { newBytesBase64 },
    });
    // Whatever stops the commit here leaves the new index beside a marker that still says
    // "new-manifest-written", so the phase alone doesn't tell whether the index was written.
    faultInjector.maybeThrow(FAULT_LABELS.INDEX_WRITTEN);
    await this.#advanceTo("index-written");
  }

  async finalize(): Promise<void> {
    // The compaction marker comes before the commit marker goes: a process that dies between the
    // two leaves both rather than neither.
    await this.#scheduleCompaction();
    await deleteCommitMarker(this.#commit.datastoreDir, this.#context.importId);
    await recordResourceCommit({ ...this.#commit, indexRebuiltOnOpen: this.#indexRebuiltOnOpen });
  }

  stashTelemetry(): void {
    const classification = this.requireClassification();
    const telemetry: ResourceCommitTelemetry = {
      indexRebuiltOnOpen: this.#indexRebuiltOnOpen,
      predecessorManifestRepaired: this.#predecessor?.isManifestRepaired ?? false,
      resurrectSourceEventSequences: classification.resurrectSourceEventSequences,
      resourceDiff: buildResourceDiff({
        classification,
        materialized: this.#materialized,
        previousManifest: this.#predecessor?.manifest ?? null,
        previousEventSequence: this.#predecessor?.eventSequence ?? null,
        indexSize: this.#newIndexSize,
        indexBytes: this.#newIndexBytes,
        indexRebuiltOnOpen: this.#indexRebuiltOnOpen,
      }),
    };
    // Keeps what the stage has stored before; the telemetry wins where keys are equal. If nothing
    // is there yet, success starts as false.
    const earlier = this.#context.getStageMetadata<object>("cleanup") ?? { success: false };
    this.#context.provide("cleanup", { ...earlier, ...telemetry });
  }

  get #materialized(): readonly MaterializedReference[] {
    return this.#materializer.materialized;
  }

  /** What really lies in the event before, and in those that hold this import's files according to the index. */
  async #listFilesOfOwners(): Promise<ReadonlyMap<number, ReadonlySet<string>>> {
    const owners = new Set<number>();
    // The predecessor is listed even if the index names none of this import's files there.
    if (this.#predecessor) owners.add(this.#predecessor.eventSequence);
    // Compared by content, so an entry under another extension also leads to its owner.
    const contents = new Set(this.#classifierResources.map(({ hashFilename }) => contentOf(hashFilename)));
    for (const [name, { ownerEventSequence }] of Object.entries(this.#resourceIndex?.entries ?? {})) {
      if (contents.has(contentOf(name))) owners.add(ownerEventSequence);
    }
    const filesByOwner = new Map<number, ReadonlySet<string>>();
    for (const owner of owners) filesByOwner.set(owner, await this.#listFiles(owner));
    return filesByOwner;
  }

  /** Without those that have lost bytes, if the source has them. */
  async #listFiles(eventSequence: number): Promise<ReadonlySet<string>> {
    const folder = eventResourcesFolder(this.#commit.datastoreDir, eventSequence);
    const files = new Set(await listFolder(folder));
    // Only files with both a reference and an index entry of exactly this name are measured; the
    // others are taken as present. Deleting from a Set during its own loop does no harm: the rest
    // is still visited.
    for (const name of files) {
      const source = this.#refByHash.get(name);
      const noted = source && this.#resourceIndex?.entries[name];
      if (!noted || (await isWholeFile(join(folder, name), noted.sizeBytes))) continue;
      // A source inside the datastore may be the damaged copy itself, so the short file is kept
      // rather than given up. With 6 bytes noted, 3 on disk and a source elsewhere that isn't
      // empty, the name is dropped and the file is read from the source again.
      const isOwn = isInside(this.#commit.datastoreDir, source.sourcePath);
      if (!isOwn && sizeOf(source.sourcePath, this.#context) > 0) files.delete(name);
    }
    return files;
  }

  /**
   * Called after the work of a phase is on disk, so the marker may lag behind but not run ahead.
   */
  async #advanceTo(phase: CommitPhase): Promise<void> {
    await updateCommitPhase(this.#commit.datastoreDir, this.#context.importId, phase);
  }

  async #scheduleCompaction(): Promise<void> {
    const { datastoreDir, newEventSequence } = this.#commit;
    const { unchanged, resurrect } = this.requireClassification();
    // If nothing came from an earlier event, no copy there has become superfluous, and no marker
    // is written.
    if (!this.#predecessor || unchanged.length + resurrect.length === 0) return;
    // A rollback must not leave the marker to a later event of the same number.
    const path = compactionMarkerPath(datastoreDir, newEventSequence);
    const newState = { path, type: "compaction_marker" };
    // Recorded before the marker is written, so a failure in between leaves an effect without a
    // file and not a file without an effect.
    await this.recordFileEffect({ effectType: "file_create", targetId: path, filePath: path, newState });
    await writeCompactionMarker(datastoreDir, {
      schemaVersion: COMPACTION_SCHEMA_VERSION,
      eventSequence: newEventSequence,
      predecessorEventSequence: this.#predecessor.eventSequence,
      unchangedHashes: unchanged.map(({ heldAs }) => heldAs),
      resurrectEntries: resurrect.map(({ heldAs, sourceEventSequence }) => {
        // The name in the older event, extension included, since that is the copy to be removed.
        return { hash: heldAs, sourceEventSequence };
      }),
      createdAt: new Date().toISOString(),
    });
  }
}

/** Nothing for a file that can't be read. */
async function readAsBase64(path: string): Promise<string> {
  return readFile(path).then(
    (bytes) => bytes.toString("base64"),
    () => "",
  );
}
