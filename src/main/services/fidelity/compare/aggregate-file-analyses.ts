/*
 * Puts the analyses of single files together into one result for a whole source. Record counts and
 * footprints are summed, while each dimension is reduced to the average, lowest and highest of its
 * scores. A single failed file fails the whole, whatever the average says.
 */
import {
  CORE_DIMENSION_IDS,
  type DimensionMap,
  type DimensionResult,
  OPTIONAL_DIMENSION_IDS,
} from "../../../../../shared/fidelity/dimension-result.ts";
import type { ByteFootprint, FidelityAggregate } from "../../../../../shared/fidelity/fidelity-aggregate.ts";
import { aggregateFootprints } from "./byte-footprint.ts";

/** What was found of one file of a source. */
export interface FileFidelityAnalysis {
  readonly dimensions: DimensionMap;
  readonly footprint?: ByteFootprint;
  readonly passed: boolean;
}

export function aggregateFileAnalyses(files: readonly FileFidelityAnalysis[]): FidelityAggregate {
  // A file without a recordMatching result, or without that count in it, adds 0.
  const countRecords = (name: "total" | "matched") =>
    files.reduce((sum, { dimensions }) => sum + Number(dimensions.recordMatching?.detail[name] ?? 0), 0);
  // For an empty list the counts are 0 and overallPassed is true, as every() holds for nothing.
  return {
    totalFiles: files.length,
    totalRecords: countRecords("total"),
    totalBlocks: countRecords("matched"),
    dimensions: aggregateDimensions(files.map(({ dimensions }) => dimensions)),
    footprint: aggregateFootprints(files.flatMap(({ footprint }) => footprint ?? [])),
    overallPassed: files.every(({ passed }) => passed),
  };
}

/** Components are counted file by file, and have no place in the whole. */
export function aggregateDimensions(files: readonly DimensionMap[]): DimensionMap {
  // A dimension that no file has is left out, rather than given a score.
  const aggregated = [...CORE_DIMENSION_IDS, ...OPTIONAL_DIMENSION_IDS].flatMap((dimension) => {
    const results = files.flatMap((file) => file[dimension] ?? []);
    return results.length > 0 ? [[dimension, aggregateResults(results)]] : [];
  });
  return Object.fromEntries(aggregated);
}

/**
 * Needs at least one result, which the caller checks: without any, the average would be 0 / 0 and
 * the reductions without a start value would throw. Scores of 1 and 0.5 give 0.75.
 */
function aggregateResults(results: readonly DimensionResult[]): DimensionResult {
  const scores = results.map(({ score }) => score);
  const averageScore = scores.reduce((sum, score) => sum + score, 0) / scores.length;
  return {
    score: averageScore,
    passed: results.every(({ passed }) => passed),
    detail: {
      filesCount: results.length,
      averageScore,
      minScore: scores.reduce((lowest, score) => Math.min(lowest, score)),
      maxScore: scores.reduce((highest, score) => Math.max(highest, score)),
    },
    issues: results.flatMap(({ issues }) => issues),
  };
}
