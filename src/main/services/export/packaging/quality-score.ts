/*
 * Rates an export by taking weighted losses from 100: lossiness, unresolvable references, missing
 * files, warnings and irreversible blocks.
 */
import { SINGLE_FILE_FORMATS } from "../../../../../shared/exports/export-format.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";

const BEST = 100;
const GROUPED_LAYOUTS: readonly (string | undefined)[] = ["single-file", "by-template"];

/** From 0 to 100: how near the files come to what the vault has. */
export function computeQualityScore(
  context: Pick<ExportStageContext, "stages" | "targetFormat" | "warnings">,
): number {
  const { rulesAnalysis, sourceSelection, transformation, referenceResolution } = context.stages;
  // The weights add up to 100. Average lossiness 0.2 costs 6, 10 of 100 references 2, three
  // warnings 6 and 5 irreversible of 50 blocks 1, which leaves 85.
  const losses =
    (rulesAnalysis?.averageLossiness ?? 0) * 30 +
    share(referenceResolution?.unresolvable, transformation?.referencesDiscovered) * 20 +
    shareOfMissingFiles(context) * 30 +
    Math.min(context.warnings.length * 2, 10) +
    share(rulesAnalysis?.irreversibleCount, sourceSelection?.totalBlocks) * 10;
  return Math.min(BEST, Math.max(0, Math.round(BEST - losses)));
}

function shareOfMissingFiles({
  stages: { formatRendering, sourceSelection },
  targetFormat,
}: Pick<ExportStageContext, "stages" | "targetFormat">): number {
  const layout = formatRendering?.markdownProjection?.artifactLayout;
  if (SINGLE_FILE_FORMATS.has(targetFormat) || GROUPED_LAYOUTS.includes(layout)) return 0;
  const rootCount = sourceSelection?.rootCount ?? 0;
  return share(Math.max(0, rootCount - (formatRendering?.filesCreated ?? 0)), rootCount);
}

/**
 * A missing or zero whole gives 0, so that no division by zero reaches the score.
 */
function share(part = 0, whole = 0): number {
  return whole > 0 ? part / whole : 0;
}
