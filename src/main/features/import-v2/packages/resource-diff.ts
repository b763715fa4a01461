/*
 * Condenses an import's outcome into counts and byte totals. The classification supplies the
 * counts and the bytes carried forward, while the materialized files supply the bytes written
 * fresh. Losses need both, and the previous manifest too, since a lost file counts as replaced
 * only once new bytes under its name have come in. Everything is computed from the arguments,
 * without touching the disk.
 */
import type { MaterializedResource } from "./build-resource-manifest.ts";
import { normalizeResourceName, type ResourceClassification } from "./classify-resources.ts";
import type { ResourceManifest } from "./resource-manifest.ts";

/** What an import did to the files of its datastore, in numbers. */
export interface ResourceDiff {
  readonly addedCount: number;
  readonly unchangedCount: number;
  readonly resurrectCount: number;
  readonly repairedCount: number;
  /**
   * Lost files without an arrived replacement: with 5 lost and 2 replaced this is 3, so it and
   * `lostRebytesReplacedCount` add up to `lostCount`.
   */
  readonly lostCount: number;
  readonly lostLogicalCount: number;
  readonly lostRebytesReplacedCount: number;
  readonly bytesWrittenFresh: number;
  readonly bytesCopiedForward: number;
  readonly previousEventSequence: number | null;
  readonly indexSize: number;
  readonly indexBytes: number;
  readonly indexRebuiltOnOpen: boolean;
  readonly resurrectSources: readonly {
    readonly hashFilename: string;
    readonly sourceEventSequence: number;
  }[];
}

/** What the commit of an import's files adds to the record of the cleanup stage. */
export interface ResourceCommitTelemetry {
  readonly indexRebuiltOnOpen: boolean;
  readonly predecessorManifestRepaired: boolean;
  readonly resurrectSourceEventSequences: readonly number[];
  readonly resourceDiff: ResourceDiff;
}

/**
 * The picked fields pass through to the diff unchanged; the others are what the counts are derived
 * from.
 */
export interface ResourceDiffParts
  extends Pick<ResourceDiff, "previousEventSequence" | "indexSize" | "indexBytes" | "indexRebuiltOnOpen"> {
  readonly classification: ResourceClassification;
  readonly materialized: readonly MaterializedResource[];
  readonly previousManifest: ResourceManifest | null;
}

export function buildResourceDiff(parts: ResourceDiffParts): ResourceDiff {
  const { classification, materialized, previousEventSequence, indexSize, indexBytes } = parts;
  const { added, unchanged, resurrect, repair, lost } = classification;
  // Computed once because two fields use it, and they must agree for the split of `lostCount` to
  // add up.
  const lostRebytesReplacedCount = countReplaced(parts);
  return {
    addedCount: added.length,
    unchangedCount: unchanged.length,
    resurrectCount: resurrect.length,
    repairedCount: repair.length,
    lostCount: lost.length,
    lostLogicalCount: lost.length - lostRebytesReplacedCount,
    lostRebytesReplacedCount,
    bytesWrittenFresh: sumBytes(
      materialized.filter(
        ({ materialization }) => materialization === "added" || materialization === "repair",
      ),
    ),
    bytesCopiedForward: sumBytes(unchanged) + sumBytes(resurrect),
    previousEventSequence,
    indexSize,
    indexBytes,
    indexRebuiltOnOpen: parts.indexRebuiltOnOpen,
    resurrectSources: resurrect.map(({ hashFilename, sourceEventSequence }) => ({
      hashFilename,
      sourceEventSequence,
    })),
  };
}

/** A replacement counts when its file has really arrived. */
function countReplaced({ classification, materialized, previousManifest }: ResourceDiffParts): number {
  // Files that the previous manifest lists under the same hash name are no replacements, as their
  // bytes were there before. Without a previous manifest, every materialized file counts as
  // arrived.
  const arrived = new Set(
    materialized
      .filter(({ hashFilename }) => !previousManifest?.resources[hashFilename])
      .map(({ originalName }) => normalizeResourceName(originalName)),
  );
  // Both sides are normalized, so names match by the same rule. A lost file marked as replaced
  // still counts as a plain loss when no new file bears its name.
  return classification.lost.filter(
    ({ replacedByRebytes, originalName }) =>
      replacedByRebytes && arrived.has(normalizeResourceName(originalName)),
  ).length;
}

/**
 * Gives 0 for an empty list.
 */
function sumBytes(resources: readonly { readonly sizeBytes: number }[]): number {
  return resources.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
}
