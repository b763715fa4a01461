import { type ResourceManifestV2, ResourceManifestV2Schema } from "./resource-manifest.ts";

export interface ManifestRewrite {
  /** The files that the event no longer holds. */
  readonly dropHashes: ReadonlySet<string>;
  /** Whether they stay listed. */
  readonly mode?: "retained" | "removed";
  /** The later event that took them over. */
  readonly supersededBy: number;
  readonly generatedAt?: string;
}

/** The manifest of an event whose files a later one has taken over. That happens only once to each event. */
export function rewriteResourceManifest(
  manifest: ResourceManifestV2,
  { dropHashes, mode = "retained", supersededBy, generatedAt = new Date().toISOString() }: ManifestRewrite,
): ResourceManifestV2 {
  if (manifest.supersededBy !== null) return manifest;
  const resources = Object.entries(manifest.resources).flatMap(([name, resource]) => {
    if (!dropHashes.has(name)) return [[name, resource]];
    return mode === "removed" ? [] : [[name, { ...resource, materialization: "retained" }]];
  });
  const { changeSet } = manifest;
  return ResourceManifestV2Schema.parse({
    ...manifest,
    generatedAt,
    supersededBy,
    resources: Object.fromEntries(resources),
    changeSet: { ...changeSet, lostCount: changeSet.lost.length },
  });
}
