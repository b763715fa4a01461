/*
 * Turns the outcome of an import into the manifest of its event, or makes a plain one from a
 * folder listing. The files listed come from what was really stored, the counts from what the
 * import set out to do, so the two may differ. A synthesized manifest can in turn serve as the
 * previous one, from which lost files get their type and size.
 */
import { listResourceFiles } from "./list-resource-files.ts";
import type { CommittedResource } from "./resource-index.ts";
import type {
  ResourceManifest,
  ResourceManifestV1,
  ResourceManifestV2,
  ResourceMaterialization,
} from "./resource-manifest.ts";

/** A file that an import has put into its event. */
export interface MaterializedResource extends CommittedResource {
  readonly referencedBy: string;
  readonly mimeType?: string | undefined;
  /**
   * A file just stored can't be "retained", which marks an entry whose bytes its event doesn't
   * hold.
   */
  readonly materialization: Exclude<ResourceMaterialization, "retained">;
}

export interface ResourceManifestParts {
  readonly importId: string;
  readonly newEventSequence: number;
  readonly previousEventSequence: number | null;
  readonly results: readonly MaterializedResource[];
  /** Files of the previous event that this one no longer has. */
  readonly lost: readonly { readonly hashFilename: string; readonly originalName: string }[];
  /**
   * Compared with the lost files by full name, extension included.
   */
  readonly resurrectedHashes: ReadonlySet<string>;
  readonly previousManifest: ResourceManifest | null;
  /** What the import meant to do, of which single files may have failed. */
  readonly classification: Readonly<
    Record<"added" | "repair" | "unchanged" | "resurrect", readonly unknown[]>
  >;
}

/**
 * Two results with one hashFilename end up as one entry, and the later one's name and reference
 * win. The sha256 is the name up to its last dot.
 */
export function buildResourceManifestV2(parts: ResourceManifestParts): ResourceManifestV2 {
  const { importId, newEventSequence, previousEventSequence, results, lost, classification } = parts;
  const { added, repair, unchanged, resurrect } = classification;
  return {
    schemaVersion: "kestrune.resource-manifest.v2",
    generatedAt: new Date().toISOString(),
    importId,
    eventSequence: newEventSequence,
    previousEventSequence,
    supersededBy: null,
    resources: Object.fromEntries(
      results.map(({ hashFilename, originalName, resourceType, mimeType, sizeBytes, ...resource }) => [
        hashFilename,
        {
          originalName,
          resourceType,
          ...(mimeType !== undefined && { mimeType }),
          sizeBytes,
          referencedBy: resource.referencedBy,
          sha256: hashFilename.replace(/\.[^.]+$/, ""),
          materialization: resource.materialization,
        },
      ]),
    ),
    changeSet: {
      addedCount: added.length + repair.length,
      unchangedCount: unchanged.length,
      resurrectCount: resurrect.length,
      repairedCount: repair.length,
      lostCount: lost.length,
      lost: lost.map(({ hashFilename, originalName }) => {
        // Nothing is found without a previous manifest or for a name that it lacks. Such a file is
        // still listed, with type "other", size 0 and, if its own name is empty, its stored name.
        const previous = parts.previousManifest?.resources[hashFilename];
        return {
          hashFilename,
          originalName: originalName || previous?.originalName || hashFilename,
          resourceType: previous?.resourceType ?? "other",
          sizeBytes: previous?.sizeBytes ?? 0,
          resurrectedAt: parts.resurrectedHashes.has(hashFilename) ? newEventSequence : null,
        };
      }),
    },
  };
}

/** Stands in for the manifest of an event that has lost its own. Nothing when the event has no files at all. */
export async function synthesizeManifestFromFiles(
  resourcesDir: string,
  importId: string,
): Promise<ResourceManifestV1 | null> {
  // The folder tells only names and sizes, so the stored name has to serve as the original one,
  // too. Here sha256 ends at the first dot.
  const files = await listResourceFiles(resourcesDir);
  if (!files) return null;
  return {
    schemaVersion: "kestrune.resource-manifest.v1",
    generatedAt: new Date().toISOString(),
    importId,
    resources: Object.fromEntries(
      files.map(({ name, sizeBytes }) => [
        name,
        {
          originalName: name,
          resourceType: "other",
          sizeBytes,
          referencedBy: "",
          sha256: name.replace(/\..*$/s, ""),
        },
      ]),
    ),
  };
}
