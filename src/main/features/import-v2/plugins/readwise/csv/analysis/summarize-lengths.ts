import { computeDistributionStats, type DistributionStats } from "../../../../shared/distribution-stats.ts";
import { getSizeBucket } from "../../../../shared/vocabulary/size-bucket.ts";
import { type CountMap, countEach } from "./count-map.ts";

export interface HighlightStructure {
  readonly perSourceHighlightCounts: readonly number[];
  readonly highlightsPerSourceStats: DistributionStats;
  readonly sourceSizeDistribution: CountMap;
  readonly perHighlightTextLengths: readonly number[];
  readonly highlightLengthStats: DistributionStats;
  readonly highlightLengthDistribution: CountMap;
}

export function summarizeLengths(
  perSourceHighlightCounts: readonly number[],
  perHighlightTextLengths: readonly number[],
): HighlightStructure {
  return {
    perSourceHighlightCounts,
    highlightsPerSourceStats: computeDistributionStats(perSourceHighlightCounts),
    sourceSizeDistribution: countEach(perSourceHighlightCounts.map(getSizeBucket)),
    perHighlightTextLengths,
    highlightLengthStats: computeDistributionStats(perHighlightTextLengths),
    highlightLengthDistribution: countEach(perHighlightTextLengths.map(getSizeBucket)),
  };
}

export function summarizeNoteLengths(perNoteTextLengths: readonly number[]) {
  return {
    perNoteTextLengths,
    ...(perNoteTextLengths.length > 0 && { noteLengthStats: computeDistributionStats(perNoteTextLengths) }),
  };
}
