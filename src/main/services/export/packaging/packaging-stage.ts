import { closeSync, openSync, writeFileSync } from "node:fs";
import { messageOf } from "../../../libs/message-of.ts";
import { ExportError } from "../pipeline/export-error.ts";
import type { ExportPipelineStage } from "../pipeline/export-pipeline-stage.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { DeliveredFiles, PackagingMetadata } from "../pipeline/stage-metadata.ts";
import { copyResources } from "./copy-resources.ts";
import type { PackageBuilder } from "./package-builder.ts";
import type { PackageBuilderRegistry } from "./package-builder-registry.ts";
import { createPackageFolder } from "./package-folder.ts";
import { PACKAGE_SIDECAR_FILENAME, type PackageSidecar, serializeSidecar } from "./package-sidecar.ts";
import { RenderedFiles } from "./rendered-files.ts";
import { summarizePackagedProjection } from "./summarize-packaged-projection.ts";
import { withdrawManifest } from "./write-manifest.ts";

/** Their documents show the files of the vault by links. */
const FORMATS_WITH_FILES = new Set(["markdown", "html", "roam-json"]);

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
      const packaging = builder ? await this.#assemble(builder, context) : await copyToOutput(context);
      failIfNothingArrived(context, packaging);
      context.provide("packaging", packaging);
    } catch (error) {
      await withdrawManifest(context);
      const message = `Package assembly failed: ${messageOf(error)}`;
      const details = { fatal: true, format: context.targetFormat };
      throw new ExportError(message, "PACKAGING_FAILED", details, error);
    }
    context.emitProgress(100, "Export complete");
  }

  async #assemble(builder: PackageBuilder, context: ExportStageContext): Promise<PackagingMetadata> {
    const { fsApi, logger, targetFormat, renderDir, outputDir, input } = context;
    logger.info("Starting packaging", { format: targetFormat, builder: builder.format });
    const { renderedFiles, totalBytes: renderedBytes } = context.require("formatRendering");
    const packageDir = await createPackageFolder(fsApi, outputDir, input.datastoreName);
    const request = { sourceDir: renderDir, packageDir, fsApi, renderedFiles, renderedBytes, logger };
    const delivered = await builder.build(request);
    if (FORMATS_WITH_FILES.has(builder.format)) await copyResources(context, packageDir, delivered.files);
    const sidecarPath = fsApi.join(packageDir, PACKAGE_SIDECAR_FILENAME);
    fsApi.validateWritable(sidecarPath);
    writePieces(fsApi.toPhysicalPath(sidecarPath), serializeSidecar(this.#describe(context, delivered)));
    const { files, totalSizeBytes } = delivered;
    logger.info("Package assembled", { packageDir, fileCount: files.length, totalSizeBytes, sidecarPath });
    return { skipped: false, packageDir, ...delivered, sidecarPath };
  }

  #describe(context: ExportStageContext, { files, totalSizeBytes }: DeliveredFiles): PackageSidecar {
    const { input, exportId, targetFormat } = context;
    const { datastoreId: guid, sourceFormat, totalBlocks } = context.require("sourceSelection");
    const { markdownProjection } = context.require("formatRendering");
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
  const file = openSync(path, "w");
  try {
    for (const piece of pieces) writeFileSync(file, piece);
  } finally {
    closeSync(file);
  }
}

async function copyToOutput(context: ExportStageContext): Promise<PackagingMetadata> {
  const { fsApi, logger, targetFormat, outputDir, renderDir, input } = context;
  const { renderedFiles } = context.require("formatRendering");
  const details = { format: targetFormat };
  logger.info("No package builder for format, copying rendered files to output", details);
  await fsApi.mkdir(outputDir);
  // Renamed one by one, documents would no longer find each other.
  const isTaken = await hasAny(context, renderedFiles);
  const packageDir = isTaken ? await createPackageFolder(fsApi, outputDir, input.datastoreName) : outputDir;
  const rendered = new RenderedFiles(fsApi, renderDir, packageDir);
  const files: string[] = [];
  let totalSizeBytes = 0;
  for (const fileName of renderedFiles) {
    try {
      totalSizeBytes += rendered.copy(fileName);
      files.push(fileName);
    } catch (error) {
      if (error instanceof ExportError) throw error;
      const message = `Failed to copy rendered file ${fileName}: ${messageOf(error)}`;
      context.pushWarning({
        stage: "packaging",
        code: "FALLBACK_COPY_FAILED",
        message,
        details: { fileName },
      });
    }
  }
  if (FORMATS_WITH_FILES.has(targetFormat)) await copyResources(context, packageDir, files);
  return { skipped: true, packageDir, files, totalSizeBytes };
}

async function hasAny({ fsApi, outputDir }: ExportStageContext, names: readonly string[]): Promise<boolean> {
  for (const name of names) if (await fsApi.exists(fsApi.join(outputDir, name))) return true;
  return false;
}

function failIfNothingArrived(context: ExportStageContext, { files }: DeliveredFiles): void {
  const { renderedFiles } = context.require("formatRendering");
  if (renderedFiles.length > 0 && files.length === 0) {
    throw new Error("None of the rendered files could be brought into the output folder");
  }
}
