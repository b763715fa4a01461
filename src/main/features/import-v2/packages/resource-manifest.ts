import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "zod";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { eventResourcesFolder } from "./event-folders.ts";
import { schemaIssues } from "./schema-issues.ts";

export const RESOURCE_MANIFEST_FILE_NAME = "manifest.json";

const REPORTED_ISSUES = 5;

const WholeNumber = z.int().min(0);

const ResourceManifestEntryV1Schema = z.object({
  originalName: z.string(),
  resourceType: z.string(),
  sizeBytes: WholeNumber,
  referencedBy: z.string(),
  sha256: z.string(),
});

/** The entries of both versions are named after the file that holds the bytes: their SHA-256 and an extension. */
export const ResourceManifestV1Schema = z.object({
  schemaVersion: z.literal("kestrune.resource-manifest.v1"),
  generatedAt: z.string(),
  importId: z.string(),
  resources: z.record(z.string(), ResourceManifestEntryV1Schema),
});
export type ResourceManifestV1 = z.infer<typeof ResourceManifestV1Schema>;

/** How a file came into its event. The bytes of a "retained" one lie in another event. */
export const ResourceMaterializationSchema = z.enum([
  "added",
  "repair",
  "unchanged",
  "resurrect",
  "retained",
]);
export type ResourceMaterialization = z.infer<typeof ResourceMaterializationSchema>;

// The order of the fields is that in the file.
const ResourceManifestEntryV2Schema = z.object({
  originalName: z.string(),
  resourceType: z.string(),
  mimeType: z.string().optional(),
  sizeBytes: WholeNumber,
  referencedBy: z.string(),
  sha256: z.string(),
  materialization: ResourceMaterializationSchema,
});

const LostManifestEntrySchema = z.object({
  hashFilename: z.string(),
  originalName: z.string(),
  resourceType: z.string(),
  sizeBytes: WholeNumber,
  /** The later event that brought the file back. */
  resurrectedAt: WholeNumber.nullable(),
});

export const ResourceManifestV2Schema = z.object({
  schemaVersion: z.literal("kestrune.resource-manifest.v2"),
  generatedAt: z.string(),
  importId: z.string(),
  eventSequence: WholeNumber,
  previousEventSequence: WholeNumber.nullable(),
  /** The later event that took this event's files over. */
  supersededBy: WholeNumber.nullable(),
  resources: z.record(z.string(), ResourceManifestEntryV2Schema),
  changeSet: z.object({
    addedCount: WholeNumber,
    unchangedCount: WholeNumber,
    resurrectCount: WholeNumber,
    repairedCount: WholeNumber,
    lostCount: WholeNumber,
    lost: z.array(LostManifestEntrySchema),
  }),
});
export type ResourceManifestV2 = z.infer<typeof ResourceManifestV2Schema>;

export const ResourceManifestSchema = z.discriminatedUnion("schemaVersion", [
  ResourceManifestV1Schema,
  ResourceManifestV2Schema,
]);
export type ResourceManifest = z.infer<typeof ResourceManifestSchema>;

export function resourceManifestPath(datastoreDir: string, eventSequence: number): string {
  return join(eventResourcesFolder(datastoreDir, eventSequence), RESOURCE_MANIFEST_FILE_NAME);
}

/** Throws for a text that is no manifest. */
export function parseResourceManifest(text: string): ResourceManifest {
  const { data, error } = ResourceManifestSchema.safeParse(JSON.parse(text));
  if (data) return data;
  // A manifest of thousands of files can be wrong in as many places.
  throw new Error(schemaIssues(error).slice(0, REPORTED_ISSUES).join("; "));
}

/** The text of an event's manifest; nothing when it has none. */
export async function readResourceManifestText(
  datastoreDir: string,
  eventSequence: number,
): Promise<string | undefined> {
  try {
    return await readFile(resourceManifestPath(datastoreDir, eventSequence), "utf8");
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return undefined;
    throw error;
  }
}
