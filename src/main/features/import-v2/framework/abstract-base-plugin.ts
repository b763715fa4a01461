import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import type { ImportSource } from "../../../../../shared/imports/import-input.ts";
import type { ExportCounts } from "../../../../../shared/imports/recognition.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { Pages } from "../../../libs/pages.ts";
import { loadPluginManifest } from "./load-plugin-manifest.ts";
import { type DateLike, normalizeBlock, normalizeDate, type PluginBlockDraft } from "./normalize-block.ts";
import type { PluginBlockOutput } from "./plugin-block-output.ts";
import type { PluginContext, PluginInput } from "./plugin-context.ts";
import type { PluginResult } from "./plugin-result.ts";
import type { ResourceReference } from "./resource-reference.ts";
import { schemaCompatibilityVerdict } from "./schema-compatibility-verdict.ts";
import type { SourceArchiveDescriptor } from "./source-archive.ts";
import type { SourcePart } from "./source-part.ts";
import { createDefaultDetection, type SourceSchemaDetection } from "./source-schema-detection.ts";
import { sourceTimeOrEpoch } from "./source-time-or-epoch.ts";
import type { TempDbBlock } from "./temp-db-block.ts";
import { toTempDbBlock } from "./to-temp-db-block.ts";

export type BlockOptions = Partial<Omit<PluginBlockOutput, "source_uid" | "content" | "ctime" | "mtime">> & {
  readonly ctime?: Date | null;
  readonly mtime?: Date | null;
};

const nameOfImporter = (id: string): string => {
  const datasource = IMPORTABLE_DATASOURCES.find((each) => each.id === id);
  return datasource?.importer.name ?? datasource?.name ?? id;
};

const logger = OTelLoggerFactory.getLogger("kestrune.import-v2.base-plugin");

/**
 * What all importers have in common. An instance serves one import. It reads its source in `extract` and `load`, makes
 * blocks of it in `transform`, and names the files to be stored with them in `getResources`.
 *
 * - All else that is known of the source stands in its descriptor (`shared/datasources/sources/`).
 * - The names of blocks (`source_uid`) come from the source, never from a counter or a clock. An update compares blocks
 *   by them: a new name deletes one block and adds another, with all that refers to it. Of blocks with the same name, only
 *   one stays: where the source doesn't tell them apart, `NumberedUids` does.
 * - It compares the `sequence`, too. Texts are numbered within their entry, but entries stay 0, or a new one on top would
 *   change all others. Nobody is told of such changes; in the statistics of an import they are the `blocksTouched`.
 * - Nor is anybody told of what an importer has only learned to read: `markRepairs` finds out which files are the same.
 * - A datastore can be read again from the copy that `getSourceArchive` describes. It lies in another folder, and its
 *   files have their old age and the names of the archive. So names of blocks hold no absolute path; those of chosen
 *   files are made of their archive names, which `tellApart` gives, and `nameDocuments` where each file is one document.
 *   `placeFolder` finds those of a folder, once `EarlierSource.recognise` knows whether that is a newer export of the same
 *   notes. People don't read these names: `titleFiles` tells what an entry is called that is named after its file.
 * - An update removes nothing, unless the source follows a place (`follows` in its descriptor): `getReadParts` tells what
 *   was read there to its end.
 * - Where a source can be made of several files (`isInParts` in its descriptor), each entry tells as its `sourceFile` which
 *   of them holds it, by the name of the archive.
 * - A time that the source doesn't tell is the epoch (`createBlock` sees to it). Now would change every block each time.
 * - A day without a time is its midnight in UTC, which readers show as the same day everywhere (`to-local-day.ts`).
 * - The `shape` of an entry decides how it opens, its `entity` what it is called. `shapes.ts` and `entity-type.ts` in
 *   `import-v2/shared/vocabulary/` list both.
 * - Files are read through `context.fsApi`, which knows what the user has chosen. Temporary ones belong into
 *   `context.fsApi.getTempDir()`, which is cleared after the import.
 * - What is missing or can't be read costs only itself. An entry that fails goes to `reportFailedEntry`. Anything else is
 *   told to the person by `context.pushWarning`, in the report of the import, and with `context.reportUnread`, or an update
 *   may delete its blocks; the logger tells only us. Without any use for the source, throw an `UnusableExportError`.
 * - A database that another program may be using is read from a copy, which `takeSnapshot` makes.
 * - What an update finds unchanged in `context.knownBlocks` need not be read: `reportUnread` keeps it, with `isUnchanged`.
 * - A large source is written piece by piece with `flushBlocksToTempDb`; `transform` then returns no blocks.
 * - Files that a block shows stand in its `component_entities`, with an address from `resourceUriOf`.
 *
 * ```ts
 * export class DiaryPlugin extends AbstractBasePlugin<string, Day[]> {
 *   readonly id = "diary";
 *   #path = "";
 *
 *   async extract({ importInput: { source } }: PluginInput, { fsApi }: PluginContext) {
 *     if (source.type !== "file") throw new Error("Diary plugin requires a file");
 *     this.#path = source.path;
 *     return fsApi.readFile(source.path);
 *   }
 *
 *   async load(text: string) {
 *     return readDays(text);
 *   }
 *
 *   async transform(days: Day[]) {
 *     return days.flatMap(({ id, title, date, text, tags }) => {
 *       const dates = { ctime: date, mtime: date };
 *       const entity = { type: EntityType.Note, properties: { tags } };
 *       const metadata = { entity, shape: DocumentShapes.container.note() };
 *       const paragraph = { metadata: { shape: DocumentShapes.item.paragraph() }, container: id };
 *       return [
 *         this.createBlock(id, title, { ...dates, metadata, is_boundary: true }),
 *         this.createBlock(`${id}//text`, text, { ...dates, ...paragraph }),
 *       ];
 *     });
 *   }
 *
 *   async finalize() {
 *     return {};
 *   }
 *
 *   override async getSourceArchive({ fsApi }: PluginContext) {
 *     const { size: sizeBytes } = await fsApi.stat(this.#path);
 *     const file = { name: "diary.json", sourcePath: this.#path, sizeBytes };
 *     return { type: "file", file, containsEmbeddedMedia: false } as const;
 *   }
 * }
 * ```
 */
export abstract class AbstractBasePlugin<
  Extracted = unknown,
  Loaded = unknown,
  Context extends PluginContext = PluginContext,
> {
  /** That of the descriptor. */
  abstract readonly id: string;
  /** Reads a service instead of files, as its descriptor says. */
  readonly isRemote?: boolean;
  /** The major number of its manifest's version. */
  readonly pluginVersion?: number;

  /** A later hook may replace it when it learns more of the source. */
  protected detectedSchema: SourceSchemaDetection | undefined;
  protected boundaryAutoCorrectCount = 0;
  #incompatibilityNoted = false;

  abstract extract(input: PluginInput, context: Context): Promise<Extracted>;
  abstract load(extracted: Extracted, context: Context): Promise<Loaded>;
  abstract transform(loaded: Loaded, context: Context): Promise<PluginBlockOutput[]>;
  abstract finalize(context: Context): Promise<Record<string, unknown>>;

  /**
   * Which parts of a place or an account that the source follows (`follows` in its descriptor) the plugin has read to their
   * end. Of what was there and the blocks lack, an update removes only what lies in one of them, and was not reported with
   * `context.reportUnread`. Asked once all blocks are made. Of exports, nothing is ever removed.
   */
  async getReadParts(_context: Context): Promise<readonly SourcePart[]> {
    return [];
  }

  /**
   * How much has been chosen, for the person who may import it. Asked of an instance that never imports, if the descriptor
   * says `countsExports`. It takes a moment: where that isn't enough, only a part is counted. A small archive is unpacked
   * for it, and nothing is counted in a large one.
   */
  countExport?(source: ImportSource, fsApi: PluginContext["fsApi"]): Promise<ExportCounts>;

  async preExtract(_input: PluginInput, _context: Context): Promise<void> {}
  async preLoad(_extracted: Extracted, _context: Context): Promise<void> {}
  async preTransform(_loaded: Loaded, _context: Context): Promise<void> {}

  async detectSourceSchema(_input: PluginInput, _context: Context): Promise<SourceSchemaDetection> {
    return createDefaultDetection(this.id);
  }

  async normalizeBlocks(
    blocks: readonly PluginBlockDraft[],
    _context: Context,
  ): Promise<PluginBlockOutput[]> {
    return blocks.map((block) => this.normalizeBlock(block));
  }

  async getSourceArchive(_context: Context): Promise<SourceArchiveDescriptor | undefined> {
    return undefined;
  }

  async getTemporaryResourceDirs(_context: Context): Promise<string[]> {
    return [];
  }

  async getResources(_context: Context): Promise<ResourceReference[]> {
    return [];
  }

  async *getResourcesStream(context: Context): AsyncIterable<ResourceReference> {
    yield* await this.getResources(context);
  }

  async getResourceCount(context: Context): Promise<number> {
    return (await this.getResources(context)).length;
  }

  async getProcessedDataSources(_context: Context): Promise<readonly unknown[] | undefined> {
    return undefined;
  }

  getManifestSchemaCompatibility(): readonly string[] {
    try {
      return loadPluginManifest(this.id).schemaCompatibility;
    } catch (error) {
      logger.debug("No manifest tells which sources the plugin reads", {
        plugin: this.id,
        error: messageOf(error),
      });
      return [];
    }
  }

  async execute(input: PluginInput, context: Context): Promise<PluginResult> {
    context.logger.info(`[${nameOfImporter(this.id)}] Starting execution`);
    await this.preExtract(input, context);
    context.emitProgress(10, "Pre-extraction complete");

    const initialDetection = this.applyManifestCompatibility(await this.#detectSafely(input, context));
    this.detectedSchema = initialDetection;
    this.#noteIncompatibility(context);

    const blocks = await this.#readSource(input, context);
    const metadata = await this.finalize(context);
    this.#reportCorrectedRoots(context);

    if (this.detectedSchema && this.detectedSchema !== initialDetection) {
      this.detectedSchema = this.applyManifestCompatibility(this.detectedSchema);
    }
    this.#noteIncompatibility(context);
    if ("sourceSchema" in metadata) {
      context.logger.warn(
        "Plugin finalize() returned a sourceSchema key — it will be overwritten by detection result",
        { plugin: this.id },
      );
    }
    context.emitProgress(100, "Finalization complete");

    return {
      blocks,
      metadata: { ...metadata, sourceSchema: this.detectedSchema },
      readParts: await this.getReadParts(context),
      ...(await this.#describeFiles(context)),
      processedDataSources: await this.getProcessedDataSources(context),
    };
  }

  /** What the manifest says counts only where the plugin's own detection has no verdict. */
  applyManifestCompatibility(detection: SourceSchemaDetection): SourceSchemaDetection {
    const schemaCompatibility = this.getManifestSchemaCompatibility();
    const manifestVerdict = schemaCompatibilityVerdict(detection.version, schemaCompatibility);
    if (manifestVerdict === null || manifestVerdict === detection.compatible) return detection;
    if (detection.compatible === null) return { ...detection, compatible: manifestVerdict };
    logger.warn("Source-schema detector verdict disagrees with manifest schemaCompatibility", {
      plugin: this.id,
      version: detection.version,
      schemaCompatibility,
      detectorVerdict: detection.compatible,
      manifestVerdict,
    });
    return detection;
  }

  createBlock(sourceUid: string, content: string, options: BlockOptions = {}): PluginBlockOutput {
    const container = options.container ?? null;
    const isRoot = container === null;
    const block: PluginBlockOutput = {
      source_uid: sourceUid,
      content,
      ctime: sourceTimeOrEpoch(options.ctime),
      mtime: sourceTimeOrEpoch(options.mtime),
      structure_type: options.structure_type ?? "sequence",
      is_boundary: options.is_boundary ?? false,
      is_entry: options.is_entry ?? isRoot,
      container,
      sequence: options.sequence ?? 0,
    };
    if (options.additional_dates) block.additional_dates = options.additional_dates;
    if (options.metadata) block.metadata = options.metadata;
    if (isRoot && !block.is_boundary) {
      this.boundaryAutoCorrectCount++;
      block.is_boundary = true;
    } else if (isRoot && !block.is_entry) {
      logger.debug(
        "Root block has is_entry = false — valid for structural containers, flagged for diagnostics",
        { source_uid: sourceUid, plugin: this.id },
      );
    }
    return block;
  }

  normalizeBlock(block: PluginBlockDraft): PluginBlockOutput {
    return normalizeBlock(block, logger);
  }

  normalizeDate(value: DateLike): Date {
    return normalizeDate(value);
  }

  /** Returns how many blocks were written. */
  async flushBlocksToTempDb(
    blocks: readonly PluginBlockDraft[],
    { tempDb, cancellationToken }: Pick<Context, "tempDb" | "cancellationToken">,
  ): Promise<number> {
    const pages = new Pages<TempDbBlock>();
    for (const block of blocks) {
      cancellationToken.throwIfCancelled();
      const page = pages.add(toTempDbBlock(this.normalizeBlock(block)));
      if (page) await tempDb.insertNewStateBlocksBatch(page);
    }
    if (blocks.length > 0) await tempDb.insertNewStateBlocksBatch(pages.end());
    return blocks.length;
  }

  async #detectSafely(input: PluginInput, context: Context): Promise<SourceSchemaDetection> {
    try {
      return await this.detectSourceSchema(input, context);
    } catch (error) {
      context.logger.warn("Source schema detection failed, using default", {
        plugin: this.id,
        error: messageOf(error),
      });
      return createDefaultDetection(this.id);
    }
  }

  async #readSource(input: PluginInput, context: Context): Promise<PluginBlockOutput[]> {
    const extracted = await this.extract(input, context);
    context.emitProgress(30, "Data extracted");
    await this.preLoad(extracted, context);
    context.emitProgress(40, "Pre-load complete");
    const loaded = await this.load(extracted, context);
    context.emitProgress(60, "Data loaded");
    await this.preTransform(loaded, context);
    context.emitProgress(70, "Pre-transform complete");
    const transformed = await this.transform(loaded, context);
    context.emitProgress(90, "Transformation complete");
    const blocks = await this.normalizeBlocks(transformed, context);
    context.emitProgress(95, "Normalization complete");
    return blocks;
  }

  async #describeFiles(
    context: Context,
  ): Promise<
    Pick<PluginResult, "pluginSupportsResources" | "sourceArchive" | "temporaryResourceDirs" | "resources">
  > {
    const base = AbstractBasePlugin.prototype;
    const pluginSupportsResources =
      this.getResources !== base.getResources || this.getResourcesStream !== base.getResourcesStream;
    const sourceArchive = await this.getSourceArchive(context);
    const temporaryResourceDirs = await this.getTemporaryResourceDirs(context);
    return {
      pluginSupportsResources,
      sourceArchive,
      ...(temporaryResourceDirs.length > 0 && { temporaryResourceDirs }),
      ...(pluginSupportsResources && {
        resources: {
          count: await this.getResourceCount(context),
          stream: () => this.getResourcesStream(context),
        },
      }),
    };
  }

  #reportCorrectedRoots({ logger }: Context): void {
    const count = this.boundaryAutoCorrectCount;
    if (count === 0) return;
    logger.warn(`Auto-corrected is_boundary to true on ${count} root block(s)`, { count, plugin: this.id });
  }

  #noteIncompatibility({ logger }: Context): void {
    if (this.#incompatibilityNoted || this.detectedSchema?.compatible !== false) return;
    this.#incompatibilityNoted = true;
    const { family, version, method, confidence } = this.detectedSchema;
    logger.warn(
      `[${nameOfImporter(this.id)}] Detected incompatible source schema — a fresh import proceeds; update-mode imports are refused by the pipeline gate`,
      { family, version, method, confidence },
    );
  }
}
