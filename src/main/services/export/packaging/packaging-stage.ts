/*
 * Delivers an export's rendered files into the output folder. A destination is opened, filled
 * either by the target format's package builder or by copying file after file, given its
 * resources, and finished. With a builder a sidecar is written as well, before the finish. The
 * resulting `packaging` metadata feeds the completeness check and, last of all, the optional
 * description of the export. Errors up to the completeness check fail the stage, while an error in
 * writing the description only leaves a warning.
 */
import { closeSync, existsSync, openSync, statSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { EXPORT_CANCELLED } from "../../../../../shared/exports/export-events.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { findMissing } from "../completeness/find-missing.ts";
import { listBelongings } from "../completeness/list-belongings.ts";
import { OUTPUT_FOLDER_GONE } from "../output-folder.ts";
import { ExportError } from "../pipeline/export-error.ts";
import type { ExportPipelineStage } from "../pipeline/export-pipeline-stage.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { DeliveredFiles, PackagingMetadata } from "../pipeline/stage-metadata.ts";
import { ChosenFolder } from "./chosen-folder.ts";
import { copyResources, listFilePlaces } from "./copy-resources.ts";
import type { Destination } from "./destination.ts";
import type { PackageBuilder } from "./package-builder.ts";
import type { PackageBuilderRegistry } from "./package-builder-registry.ts";
import { PackageFolder } from "./package-folder.ts";
import { PACKAGE_SIDECAR_FILENAME, type PackageSidecar, serializeSidecar } from "./package-sidecar.ts";
import { addFoldersOf, PlaceTakenError, RenderedFiles } from "./rendered-files.ts";
import { summarizePackagedProjection } from "./summarize-packaged-projection.ts";
import { writeLossReport } from "./write-loss-report.ts";
import { writeManifest } from "./write-manifest.ts";

/** Brings the rendered files into the user's folder. An export whose files don't arrive has failed. */
export class PackagingStage implements ExportPipelineStage {
  readonly name = "packaging";
  readonly requiresTables = [];
  readonly requiresMetadata = ["finalization", "formatRendering"] as const;
  readonly providesMetadata = "packaging";
  readonly parallelizable = false;
  readonly #builders: PackageBuilderRegistry;
  readonly #appVersion: string;

  constructor(builders: PackageBuilderRegistry, appVersion: string) {
    this.#builders = builders;
    this.#appVersion = appVersion;
  }

  async execute(context: ExportStageContext): Promise<void> {
    const builder = this.#builders.getBuilder(context.targetFormat);
    try {
      // Opening stands inside the `try`, so that an output folder that can't be written to is
      // reported through `toFailure` as well.
      const destination = await openDestination(context, builder !== undefined);
      const delivered = await this.#deliver(context, destination, builder);
      // Has to be provided before `describeExport` runs, which reads it back with `require`, as
      // `writeManifest` does.
      context.provide("packaging", delivered);
      context.provide("completeness", findMissing(delivered.packageDir, listBelongings(context)));
    } catch (error) {
      throw toFailure(error, context);
    }
    // Stands after the `try`, because the files have arrived by now and an incomplete description
    // must not make the export a failed one.
    await describeExport(context);
    context.emitProgress(100, "Export complete");
  }

  async #deliver(
    context: ExportStageContext,
    destination: Destination,
    builder: PackageBuilder | undefined,
  ): Promise<PackagingMetadata> {
    // One attempt at filling the destination. When a place turns out to be taken, the method
    // cleans up and calls itself with a new package folder, so the builder or the copying starts
    // again from the first file.
    try {
      // The `await` is needed: without it a rejection would pass by this `catch`, and nothing
      // would be discarded or tried again.
      return await this.#fill(context, destination, builder);
    } catch (error) {
      const isTaken = error instanceof PlaceTakenError;
      const isGivenUp = isTaken || context.cancellationToken.cancelled;
      // In a folder that somebody chose, nothing would tell that these are only some of the files.
      if (isGivenUp || destination instanceof ChosenFolder) await discard(destination, context);
      // A taken place or a cancellation says nothing about the state of the disk, so only other
      // errors are examined for a lost destination.
      if (!isGivenUp) destination.giveUpIfLost(error);
      if (!isTaken) throw error;
      // Another export has begun to write into the chosen folder since this one has looked.
      return this.#deliver(context, await openPackageFolder(context), builder);
    }
  }

  async #fill(
    context: ExportStageContext,
    destination: Destination,
    builder: PackageBuilder | undefined,
  ): Promise<PackagingMetadata> {
    const { cancellationToken, logger } = context;
    const documents = builder
      ? await buildPackage(builder, context, destination)
      : copyRenderedFiles(context, destination);
    // Comes before the resources, so that an export without a single document doesn't spend time
    // on copying them.
    failIfNothingArrived(context, documents);
    const resourceBytes = await copyResources(context, destination);
    // Resources add to the size but not to `files`: two documents of 300 bytes together and 700
    // bytes of resources give two files and 1000 bytes.
    const delivered = { ...documents, totalSizeBytes: documents.totalSizeBytes + resourceBytes };
    if (builder) {
      // The sidecar states the total size, so it can be made only after the resources are in. It
      // names itself among the files, but its own bytes aren't counted.
      const sidecar = this.#describe(context, delivered);
      writePieces(join(destination.path, PACKAGE_SIDECAR_FILENAME), serializeSidecar(sidecar));
    }
    // The last look at the token before `finish`. From here on this method no longer stops for a
    // cancellation.
    cancellationToken.throwIfCancelled();
    const packageDir = await destination.finish();
    // `skipped` means that no builder took part, not that nothing was delivered.
    if (!builder) return { skipped: true, packageDir, ...delivered };
    // Built anew from what `finish` returned, since the sidecar was written under
    // `destination.path` and the result has to name its place in the finished folder.
    const sidecarPath = join(packageDir, PACKAGE_SIDECAR_FILENAME);
    const { files, totalSizeBytes } = delivered;
    logger.info("Package assembled", { packageDir, fileCount: files.length, totalSizeBytes, sidecarPath });
    return { skipped: false, packageDir, ...delivered, sidecarPath };
  }

  #describe(context: ExportStageContext, { files, totalSizeBytes }: DeliveredFiles): PackageSidecar {
    const { input, exportId, targetFormat } = context;
    const { datastoreId: guid, sourceFormat, totalBlocks } = context.require("sourceSelection");
    const { markdownProjection } = context.require("formatRendering");
    // Undefined without a Markdown projection, and also when none of its documents arrived. The
    // sidecar then has no `projection` key at all.
    const projection = markdownProjection && summarizePackagedProjection(markdownProjection, files, context);
    return {
      schemaVersion: 1,
      kestruneVersion: this.#appVersion,
      exportedAt: new Date().toISOString(),
      exportId,
      qualityScore: context.require("finalization").qualityScore,
      datastore: { name: input.datastoreName, guid, sourceFormat, blockCount: totalBlocks },
      package: { files: [...files, PACKAGE_SIDECAR_FILENAME], totalSizeBytes },
      ...(projection && { projection }),
      ...(targetFormat === "csv" && {
        csv: { variant: input.options.csvVariant === "raw" ? "raw" : "transform-flattened" },
      }),
    };
  }
}

function writePieces(path: string, pieces: Iterable<string>): void {
  // Each write continues where the last one ended because it goes to an open descriptor. Given the
  // path instead, every piece would replace the one before: "ab" and "cd" would leave "cd", not
  // "abcd".
  const file = openSync(path, "w");
  try {
    for (const piece of pieces) writeFileSync(file, piece);
  } finally {
    closeSync(file);
  }
}

async function openDestination(context: ExportStageContext, isPackage: boolean): Promise<Destination> {
  const { fsApi, input, outputDir } = context;
  fsApi.validateWritable(outputDir);
  const path = fsApi.toPhysicalPath(outputDir);
  const { renderedFiles } = context.require("formatRendering");
  // Resources count too, as they land beside the documents. If the folder already has one file of
  // the same name, the whole export goes into a package folder.
  const names = [...renderedFiles, ...listFilePlaces(context).map((file) => file.path)];
  // Renamed one by one, documents would no longer find each other.
  const needsFolder =
    isPackage ||
    input.isIntoInbox === true ||
    names.some((name) => existsSync(join(path, name))) ||
    lacksRoomForFolders(path, names);
  return needsFolder ? openPackageFolder(context) : new ChosenFolder(path);
}

/** A file can be called like a folder that the export needs. */
function lacksRoomForFolders(path: string, names: readonly string[]): boolean {
  // A set, so that thousands of files in one folder cost one look at the disk. "a/b/c.md" adds
  // "a/b" and "a"; a plain file called "a" then makes the answer true.
  const folders = new Set<string>();
  for (const name of names) addFoldersOf(name, folders);
  return Array.from(folders, (folder) => join(path, folder)).some(
    (place) => existsSync(place) && !statSync(place).isDirectory(),
  );
}

/**
 * Doesn't test the right to write: `openDestination` has done so before either caller gets here.
 */
const openPackageFolder = ({ fsApi, outputDir, input }: ExportStageContext): Promise<Destination> =>
  PackageFolder.create(fsApi.toPhysicalPath(outputDir), input.datastoreName);

function buildPackage(
  builder: PackageBuilder,
  context: ExportStageContext,
  destination: Destination,
): Promise<DeliveredFiles> {
  const { cancellationToken, fsApi, logger, targetFormat: format, renderDir: sourceDir } = context;
  logger.info("Starting packaging", { format, builder: builder.format });
  const { renderedFiles, totalBytes: renderedBytes } = context.require("formatRendering");
  return builder.build({
    cancellationToken,
    destination,
    fsApi,
    logger,
    renderedBytes,
    renderedFiles,
    sourceDir,
  });
}

function copyRenderedFiles(context: ExportStageContext, destination: Destination): DeliveredFiles {
  const { cancellationToken, fsApi, logger, targetFormat: format, renderDir } = context;
  logger.info("No package builder for format, copying rendered files to output", { format });
  const rendered = new RenderedFiles(fsApi, renderDir, destination);
  const files: string[] = [];
  let totalSizeBytes = 0;
  for (const fileName of context.require("formatRendering").renderedFiles) {
    // Outside the inner `try`, or a cancellation would become a warning about one file and the
    // loop would go on.
    cancellationToken.throwIfCancelled();
    try {
      // A file is counted and listed only once its copy has succeeded. Of files with 10, 20 and 30
      // bytes, where the second fails, two are listed with 40 bytes.
      totalSizeBytes += rendered.copy(fileName);
      files.push(fileName);
    } catch (error) {
      // These two concern more than one file: the first ends the export, the second makes
      // `#deliver` start again elsewhere. Anything else costs just this file.
      if (error instanceof ExportError || error instanceof PlaceTakenError) throw error;
      const message = `Failed to copy rendered file ${fileName}: ${messageOf(error)}`;
      context.pushWarning({
        stage: "packaging",
        code: "FALLBACK_COPY_FAILED",
        message,
        details: { fileName },
      });
    }
  }
  return { files, totalSizeBytes };
}

async function discard(destination: Destination, { logger }: ExportStageContext): Promise<void> {
  // A failed clean-up is only logged, so that it neither hides the error that led here nor
  // prevents the second attempt.
  await destination.discard().catch((error: unknown) => {
    const details = { path: destination.path, error: messageOf(error) };
    logger.warn("What an export had written before it ended could not be deleted", details);
  });
}

function toFailure(error: unknown, { cancellationToken, targetFormat: format }: ExportStageContext): Error {
  const details = { fatal: true, format };
  // Asked first, so that whatever error a cancelled export ends with is reported as a
  // cancellation. A vanished output folder keeps its own code, and the rest become
  // `PACKAGING_FAILED`.
  if (cancellationToken.cancelled) return new ExportError(messageOf(error), EXPORT_CANCELLED, details, error);
  if (error instanceof ExportError && error.code === OUTPUT_FOLDER_GONE) return error;
  return new ExportError(`Package assembly failed: ${messageOf(error)}`, "PACKAGING_FAILED", details, error);
}

/** The files are there already, so that they can do without. */
async function describeExport(context: ExportStageContext): Promise<void> {
  const { input, outputDir } = context;
  if (!input.options.includeMetadata) return;
  // With `movesTo` "/docs" and a package folder "/work/Notes", the description is written into
  // "/work/Notes" but names "/docs/Notes".
  const { packageDir } = context.require("packaging");
  // Where several are put together, each tells of itself. An inbox would take in the description.
  const place =
    input.movesTo || input.isIntoInbox
      ? { folder: packageDir, outputPath: join(input.movesTo ?? outputDir, basename(packageDir)) }
      : { folder: outputDir, outputPath: outputDir };
  // Both share one `catch`: when the manifest fails, the loss report isn't tried.
  try {
    await writeManifest(context, place);
    await writeLossReport(context, place.folder);
  } catch (error) {
    const message = `The export could not be described: ${messageOf(error)}`;
    context.pushWarning({ stage: "packaging", code: "MANIFEST_FAILED", message });
  }
}

function failIfNothingArrived(context: ExportStageContext, { files }: DeliveredFiles): void {
  const { renderedFiles } = context.require("formatRendering");
  // An export that rendered nothing passes. With three rendered files, one arrival is enough here,
  // and the others have left warnings in the copying case.
  if (renderedFiles.length > 0 && files.length === 0) {
    throw new Error("None of the rendered files could be brought into the output folder");
  }
}
