import { valid } from "semver";
import { z } from "zod";

export const PluginManifestSchema = z.object({
  version: z.string().refine((version) => valid(version) !== null, "must be a semantic version"),
  capabilities: z.array(z.string()),
  /** What its blocks are about. */
  metadataDomainType: z.string().nonempty(),
  metadataSchemaVersion: z.string().nonempty(),
  /** Versions of the source that the plugin reads: ranges, or labels that name one version literally. */
  schemaCompatibility: z.array(z.string().nonempty()),
  /** How much of the source is kept with an import; all of it when absent. */
  archivePolicy: z.enum(["full", "manifest-only", "delta"]).optional(),
});

/** What is known of an import plugin without running it. */
export type PluginManifest = z.infer<typeof PluginManifestSchema>;
