import type { ExportStageContext } from "../pipeline/export-stage-context.ts";

const MANIFEST_FILENAME = "_export_manifest.json";

export async function writeManifest(context: ExportStageContext, qualityScore: number): Promise<void> {
  const { exportId, fsApi, input, logger, outputDir, stages, targetFormat } = context;
  const { sourceSelection, transformation, referenceResolution, formatRendering, rulesAnalysis } = stages;
  const manifest = {
    version: "1.0",
    exportId,
    exportedAt: new Date().toISOString(),
    source: {
      datastoreId: input.datastoreId,
      datastoreName: input.datastoreName,
      format: sourceSelection?.sourceFormat ?? "unknown",
    },
    target: { format: targetFormat, outputPath: outputDir },
    statistics: {
      totalBlocks: sourceSelection?.totalBlocks ?? 0,
      rootCount: sourceSelection?.rootCount ?? 0,
      maxTreeDepth: sourceSelection?.maxTreeDepth ?? 0,
      transformedBlocks: transformation?.blocksTransformed ?? 0,
      resolvedReferences: referenceResolution?.resolved ?? 0,
      unresolvedReferences: referenceResolution?.unresolvable ?? 0,
      filesCreated: formatRendering?.filesCreated ?? 0,
      totalBytes: formatRendering?.totalBytes ?? 0,
    },
    quality: {
      averageLossiness: rulesAnalysis?.averageLossiness ?? 0,
      irreversibleCount: rulesAnalysis?.irreversibleCount ?? 0,
      qualityScore,
    },
    options: input.options,
  };
  const path = fsApi.join(outputDir, MANIFEST_FILENAME);
  await fsApi.writeFile(path, JSON.stringify(manifest, null, 2));
  logger.debug("Wrote export manifest", { path });
}

/** It tells of files that never arrived. */
export async function withdrawManifest({ fsApi, input, outputDir }: ExportStageContext): Promise<void> {
  if (!input.options.includeMetadata) return;
  await fsApi.unlink(fsApi.join(outputDir, MANIFEST_FILENAME)).catch(() => {});
}
