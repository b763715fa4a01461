import { valid } from "semver";
import { z } from "zod";
import type { PluginManifest } from "../../../../../shared/datasources/plugin-manifest.ts";

/** Finds what the type can't: a version that is none, and empty texts. */
export const PluginManifestSchema: z.ZodType<PluginManifest> = z.object({
  version: z.string().refine((version) => valid(version) !== null, "must be a semantic version"),
  capabilities: z.array(z.string()),
  metadataDomainType: z.string().nonempty(),
  metadataSchemaVersion: z.string().nonempty(),
  schemaCompatibility: z.array(z.string().nonempty()),
  archivePolicy: z.enum(["full", "manifest-only", "delta"]).optional(),
});
