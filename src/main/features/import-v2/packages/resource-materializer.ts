/*
 * Stores resources under their hash names in one event's resources folder, either copied from the
 * folders of earlier events or taken in from the import's source. Both ways run through one batch
 * loop, which looks up the reference, calls the storing callback, notes the created file as an
 * effect and adds an entry to the public result list. One set of stored names is shared by both,
 * so a name counts as created only once per instance. Paths that still need flushing pile up until
 * flush is called, so that call belongs after the last copy.
 */
import { stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setImmediate } from "node:timers/promises";
import type { LogAttributes } from "../../../core/logging/named-logger.ts";
import { chunksOf } from "../../../libs/chunks-of.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import type { EffectInput } from "../framework/import-effect.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { ResourceReference } from "../framework/resource-reference.ts";
import type { MaterializedResource } from "./build-resource-manifest.ts";
import type { ClassifierResource, HeldResource } from "./classify-resources.ts";
import { flushFiles } from "./flush-files.ts";
import { ImportResourceManager } from "./import-resource-manager.ts";
import { RESOURCE_FILENAME_PATTERN } from "./resource-file-name.ts";
import { StoredFileCopier } from "./stored-file-copier.ts";

export interface MaterializedReference extends MaterializedResource {
  readonly reference: ResourceReference;
  readonly copied: true;
}

interface StoredFile {
  readonly hashFilename: string;
  readonly sizeBytes: number;
}

/**
 * Bounds how many effects wait in memory before they are recorded: 1,200 resources make batches of
 * 500, 500 and 200, and so three recordings.
 */
const FILES_PER_BATCH = 500;

/** Fills the folder of a new event with its files. What it creates is recorded, so that a rollback removes it. */
export class ResourceMaterializer {
  readonly materialized: MaterializedReference[] = [];
  readonly #context: PipelineContext;
  readonly #folder: string;
  readonly #refByHash: ReadonlyMap<string, ResourceReference>;
  readonly #copier = new StoredFileCopier();
  readonly #manager: ImportResourceManager;
  /**
   * Names, not paths, that this instance has put into the folder. A name found here gets no second
   * effect, though each resource that bears it still gets its own entry in the result.
   */
  readonly #stored = new Set<string>();
  readonly #unflushed = new Set<string>();

  constructor(
    context: PipelineContext,
    newEventResourcesDir: string,
    refByHash: ReadonlyMap<string, ResourceReference>,
  ) {
    this.#context = context;
    this.#folder = newEventResourcesDir;
    this.#refByHash = refByHash;
    this.#manager = new ImportResourceManager(newEventResourcesDir);
  }

  /** Takes files over from earlier events, whose folders `folderOf` gives. A failure ends the commit. */
  async copyForward<Resource extends HeldResource>(
    resources: readonly Resource[],
    materialization: "unchanged" | "resurrect",
    folderOf: (resource: Resource) => string,
  ): Promise<void> {
    await this.#materialize(resources, materialization, async (resource) => {
      const { hashFilename, heldAs } = resource;
      const target = join(this.#folder, hashFilename);
      // Two resources can share content and so a name. The second skips the copy and only has its
      // size determined from the file that is already there.
      if (!this.#stored.has(hashFilename)) {
        // The source is read under the name it is held as, which may differ from the name it gets
        // here. The copier's answer decides whether the target joins the files to flush.
        const isUnflushed = await this.#copier.copy(join(folderOf(resource), heldAs), target);
        if (isUnflushed) this.#unflushed.add(target);
      }
      return { hashFilename, sizeBytes: await sizeOf(resource, target) };
    });
  }

  /** Takes files in from the source of the import. One that can't be had is left out. */
  async copyFresh(
    resources: readonly ClassifierResource[],
    materialization: "added" | "repair",
  ): Promise<void> {
    await this.#materialize(resources, materialization, async (resource, reference) => {
      const { fsApi } = this.#context;
      const { sourcePath, originalName, sha256 } = reference;
      try {
        fsApi.validateReadable(sourcePath);
        // An extension comes from the source, and could lead out of the folder.
        if (!RESOURCE_FILENAME_PATTERN.test(resource.hashFilename)) throw new Error("Not a name for a file");
        // From here on the name that the manager returns counts, not the one the resource came
        // with: path, effect and result entry are all built from it.
        const hashFilename = await this.#manager.storeResource(sourcePath, originalName, sha256);
        const target = join(this.#folder, hashFilename);
        this.#unflushed.add(target);
        return { hashFilename, sizeBytes: await sizeOf(resource, target) };
      } catch (error) {
        // Every further file would fail too.
        if (hasErrorCode(error, "ENOSPC", "EDQUOT")) throw error;
        // ENOENT alone doesn't prove that the source is gone, since a path on the target side can
        // raise it too. So the source is looked for once more before the warning says that it
        // wasn't found.
        if (hasErrorCode(error, "ENOENT") && !(await fsApi.exists(sourcePath))) {
          this.#skip("[CleanupStage] Skipping resource (source not found)", reference);
        } else {
          // Only the kind of error goes into the warning, not its message.
          const errorName = error instanceof Error ? error.name : typeof error;
          this.#skip("[CleanupStage] Skipping resource (copy failed)", reference, { errorName });
        }
        return undefined;
      }
    });
  }

  /** After this, the files outlive a loss of power. */
  async flush(): Promise<void> {
    // Contents go first, then the folders from the inside out. For events/1/resources these are
    // resources, events/1 and events, because a new entry is kept by the folder above it.
    await flushFiles([...this.#unflushed]);
    const eventFolder = dirname(this.#folder);
    await flushFiles([this.#folder, eventFolder, dirname(eventFolder)]);
  }

  async #materialize<Resource extends ClassifierResource>(
    resources: readonly Resource[],
    materialization: MaterializedResource["materialization"],
    store: (resource: Resource, reference: ResourceReference) => Promise<StoredFile | undefined>,
  ): Promise<void> {
    for (const batch of chunksOf(resources, FILES_PER_BATCH)) {
      const effects: EffectInput[] = [];
      try {
        for (const resource of batch) {
          const { originalName, resourceType, hashFilename, opaqueRef } = resource;
          // The map is keyed by hash name. A resource that it doesn't know falls back on the
          // reference it carries itself.
          const reference = this.#refByHash.get(hashFilename) ?? opaqueRef;
          const file = await store(resource, reference);
          if (!file) continue;
          // This check must come before the name is added to the set on the next line, or no file
          // would ever be recorded as created.
          if (!this.#stored.has(file.hashFilename)) effects.push(this.#describeCreation(file, originalName));
          this.#stored.add(file.hashFilename);
          this.materialized.push({
            ...file,
            originalName,
            resourceType,
            referencedBy: reference.referencedBy,
            mimeType: reference.mimeType,
            materialization,
            reference,
            copied: true,
          });
        }
      } finally {
        // Runs even when a store call throws, so the files that this batch finished before the
        // failure are still recorded. Without a temporary database nothing is recorded.
        await this.#context.tempDb?.recordEffectsBatch(effects);
      }
      // Small files are copied without a pause in which the thread could hear anything.
      await setImmediate();
    }
  }

  #describeCreation({ hashFilename, sizeBytes }: StoredFile, originalName: string): EffectInput {
    const path = join(this.#folder, hashFilename);
    return {
      effectType: "file_create",
      targetId: path,
      filePath: path,
      newState: { path, type: "resource", originalName, hashFilename, sizeBytes },
    };
  }

  #skip(message: string, reference: ResourceReference, attributes?: LogAttributes): void {
    const { sourcePath, originalName, referencedBy } = reference;
    const details = { sourcePath, originalName, referencedBy, ...attributes };
    this.#context.logger.warn(message, details);
    // The import's report counts these warnings as files that are missing.
    this.#context.pushWarning({ stage: "cleanup", code: "RESOURCE_SKIPPED", message, details });
  }
}

/** Sources don't always know it. */
async function sizeOf({ sizeBytes }: ClassifierResource, storedPath: string): Promise<number> {
  // A size of 0 is treated like a missing one and read from the stored file. For a file that
  // really is empty, that gives 0 again.
  return sizeBytes || (await stat(storedPath)).size;
}
