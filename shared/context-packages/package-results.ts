import { z } from "zod";
import { ContextPackageManifestSchema } from "./package-manifest.ts";
import { ContextPackageProfileSchema, ContextPackageStatusSchema } from "./package-requests.ts";
import {
  SourceAccountingSchema,
  SourceInventoryItemSchema,
  SourceWarningSchema,
} from "./source-inventory.ts";
import { SourceSelectorSchema } from "./source-selector.ts";

/** A package, or the job that is to make it. */
export const ContextPackageSummarySchema = z.object({
  jobId: z.string(),
  packageId: z.string().optional(),
  vaultId: z.string(),
  /** As it was called. A job has none until it has begun its package. */
  title: z.string().optional(),
  status: ContextPackageStatusSchema,
  progressStage: z.string().optional(),
  progressPercent: z.int().optional(),
  sourceAccounting: SourceAccountingSchema.optional(),
  createdAt: z.iso.datetime(),
  updatedAt: z.iso.datetime(),
  error: z.string().optional(),
});
export type ContextPackageSummary = z.infer<typeof ContextPackageSummarySchema>;

const LeftOutSourceSchema = SourceInventoryItemSchema.pick({
  sourceId: true,
  blockId: true,
  sourceUid: true,
  datastoreId: true,
}).extend({ reason: z.string() });
export type LeftOutSource = z.infer<typeof LeftOutSourceSchema>;

/** What a package would come to. */
export const ContextPackagePreviewSchema = z.object({
  previewId: z.string(),
  vaultId: z.string(),
  selectors: z.array(SourceSelectorSchema),
  profile: ContextPackageProfileSchema,
  sourceAccounting: SourceAccountingSchema,
  estimates: z.object({ tokenEstimate: z.int(), byteEstimate: z.int(), chunkCount: z.int() }),
  /** The first of the sources that would be left out. */
  leftOut: z.array(LeftOutSourceSchema),
  warnings: z.array(SourceWarningSchema),
  generatedAt: z.iso.datetime(),
});
export type ContextPackagePreview = z.infer<typeof ContextPackagePreviewSchema>;

const RefusalSchema = z.object({
  success: z.literal(false),
  error: z.enum([
    "vault-access-denied",
    "context-package-unavailable",
    "package-not-found",
    "job-not-running",
    "artifact-not-found",
    "package-not-readable",
  ]),
  message: z.string().optional(),
});
export type ContextPackageRefusal = z.infer<typeof RefusalSchema>;

const outcomeOf = <Shape extends z.ZodRawShape>(shape: Shape) =>
  z.discriminatedUnion("success", [z.object({ success: z.literal(true), ...shape }), RefusalSchema]);

export const PreviewedContextPackageSchema = outcomeOf({ preview: ContextPackagePreviewSchema });
export type PreviewedContextPackage = z.infer<typeof PreviewedContextPackageSchema>;

export const QueuedContextPackageSchema = outcomeOf({ jobId: z.string(), status: z.literal("queued") });
export type QueuedContextPackage = z.infer<typeof QueuedContextPackageSchema>;

export const FoundContextPackageSchema = outcomeOf({ package: ContextPackageSummarySchema });
export type FoundContextPackage = z.infer<typeof FoundContextPackageSchema>;

/** The last changed come first. */
export const ContextPackageListingSchema = outcomeOf({
  packages: z.array(ContextPackageSummarySchema),
  nextCursor: z.null(),
});
export type ContextPackageListing = z.infer<typeof ContextPackageListingSchema>;

export const CanceledContextPackageSchema = outcomeOf({ jobId: z.string(), status: z.literal("canceled") });
export type CanceledContextPackage = z.infer<typeof CanceledContextPackageSchema>;

export const DeletedContextPackageSchema = outcomeOf({ jobId: z.string() });
export type DeletedContextPackage = z.infer<typeof DeletedContextPackageSchema>;

/** The folder with the files of a package. */
export const LocatedContextPackageSchema = outcomeOf({ path: z.string() });
export type LocatedContextPackage = z.infer<typeof LocatedContextPackageSchema>;

export const ReadContextPackageManifestSchema = outcomeOf({ manifest: ContextPackageManifestSchema });
export type ReadContextPackageManifest = z.infer<typeof ReadContextPackageManifestSchema>;

export const ReadContextPackageArtifactSchema = outcomeOf({
  packageId: z.string(),
  artifactRef: z.string(),
  mimeType: z.string(),
  content: z.string(),
  byteLength: z.int(),
});
export type ReadContextPackageArtifact = z.infer<typeof ReadContextPackageArtifactSchema>;
