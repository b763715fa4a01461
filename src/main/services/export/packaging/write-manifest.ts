/*
 * Gathers what the stages have recorded about an export into one JSON file beside the exported
 * files. It needs the `finalization` and `packaging` metadata, so it can run only after the files
 * are delivered.
 */
import { writeFile } from "node:fs/promises";
import { replaceThroughTemporary } from "../../../filesystem/atomic/replace-through-temporary.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";

const MANIFEST_FILENAME = "_export_manifest.json";

/** Tells whoever finds the exported files in the folder what they are. `outputPath` is where it lies in the end. */
export async function writeManifest(
  context: ExportStageContext,
  { folder, outputPath }: { readonly folder: string; readonly outputPath: string },
): Promise<void> {
  const { exportId, fsApi, input, logger, stages, targetFormat } = context;
  const { qualityScore } = context.require("finalization");
  // These may be absent, and then the manifest says 0 or "unknown" instead of failing.
  const { sourceSelection, transformation, referenceResolution, rulesAnalysis } = stages;
  // Delivered files, not rendered ones: if four of five arrived, `filesCreated` is 4. The size
  // includes resources, which `files` doesn't list.
  const { files, totalSizeBytes } = context.require("packaging");
  const manifest = {
    version: "1.0",
    exportId,
    exportedAt: new Date().toISOString(),
    source: {
      datastoreId: input.datastoreId,
      datastoreName: input.datastoreName,
      format: sourceSelection?.sourceFormat ?? "unknown",
    },
    target: { format: targetFormat, outputPath },
    statistics: {
      totalBlocks: sourceSelection?.totalBlocks ?? 0,
      rootCount: sourceSelection?.rootCount ?? 0,
      maxTreeDepth: sourceSelection?.maxTreeDepth ?? 0,
      transformedBlocks: transformation?.blocksTransformed ?? 0,
      resolvedReferences: referenceResolution?.resolved ?? 0,
      unresolvedReferences: referenceResolution?.unresolvable ?? 0,
      filesCreated: files.length,
      totalBytes: totalSizeBytes,
    },
    quality: {
      averageLossiness: rulesAnalysis?.averageLossiness ?? 0,
      irreversibleCount: rulesAnalysis?.irreversibleCount ?? 0,
      qualityScore,
    },
    options: input.options,
  };
  // Written to `folder`, although the manifest names `outputPath`: the two differ when the package
  // is still to be moved.
  const path = fsApi.join(folder, MANIFEST_FILENAME);
  fsApi.validateWritable(path);
  await replaceThroughTemporary(fsApi.toPhysicalPath(path), {
    create: (temporary) => writeFile(temporary, JSON.stringify(manifest, null, 2)),
  });
  logger.debug("Wrote export manifest", { path });
}
