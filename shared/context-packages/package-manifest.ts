import { z } from "zod";
import { ContextPackageDeliveryModeSchema } from "./package-requests.ts";
import {
  SourceAccountingSchema,
  SourceInventoryItemSchema,
  SourceWarningSchema,
} from "./source-inventory.ts";
import { SourceSelectorSchema } from "./source-selector.ts";

export const PackageChunkSchema = z.object({
  chunkId: z.string(),
  index: z.int(),
  tokenEstimate: z.int(),
  byteLength: z.int(),
  artifactRef: z.string(),
  citationHandles: z.array(z.string()),
});
export type PackageChunk = z.infer<typeof PackageChunkSchema>;

export const ManifestCitationSchema = z.object({
  sourceId: z.string(),
  blockId: z.string(),
  sourceUid: z.string(),
  uri: z.string(),
  title: z.string().optional(),
});
export type ManifestCitation = z.infer<typeof ManifestCitationSchema>;

export const ContextPackageDeliveryResultSchema = z.object({
  packageId: z.string(),
  mode: ContextPackageDeliveryModeSchema,
  status: z.literal("delivered"),
  /** The address of the package. */
  handle: z.string(),
  /** What to read first. */
  artifactRef: z.string().optional(),
});
export type ContextPackageDeliveryResult = z.infer<typeof ContextPackageDeliveryResultSchema>;

/** What a finished package holds, where it comes from, and what was left out. */
export const ContextPackageManifestSchema = z.object({
  packageId: z.string(),
  jobId: z.string(),
  vaultId: z.string(),
  status: z.literal("succeeded"),
  createdAt: z.iso.datetime(),
  finalizedAt: z.iso.datetime(),
  selectors: z.array(SourceSelectorSchema),
  sourceInventory: z.array(SourceInventoryItemSchema),
  sourceAccounting: SourceAccountingSchema,
  projection: z.object({
    profile: z.string(),
    tokenBudget: z.int(),
    tokenEstimate: z.int(),
    byteEstimate: z.int(),
    chunkCount: z.int(),
    /** What the package lacks of the included sources. */
    lossiness: z.array(z.string()),
    /** The included sources for which there was no room. */
    omittedSourceIds: z.array(z.string()),
  }),
  chunks: z.array(PackageChunkSchema),
  /** By the handles with which the chunks cite. */
  citationMap: z.record(z.string(), ManifestCitationSchema),
  deliveryResults: z.array(ContextPackageDeliveryResultSchema),
  validation: z.object({ status: z.enum(["valid", "invalid"]), failures: z.array(z.string()) }),
  policy: z.object({
    decisions: z.array(z.object({ code: z.string(), status: z.string(), count: z.int() })),
  }),
  warnings: z.array(SourceWarningSchema),
});
export type ContextPackageManifest = z.infer<typeof ContextPackageManifestSchema>;
