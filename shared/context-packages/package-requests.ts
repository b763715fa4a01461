import { z } from "zod";
import { USUAL_CHUNK_TOKENS } from "./max-chars-per-source.ts";
import { SourceSelectorSchema } from "./source-selector.ts";

/** Those with full contents take each source up to the limit of a chunk, the other one the beginnings. */
export const ContextPackageProfileSchema = z.enum(["excerpt.v1", "full-content.v1", "mcp-chunk-set.v1"]);
export type ContextPackageProfile = z.infer<typeof ContextPackageProfileSchema>;

export const ContextPackageBudgetSchema = z.object({
  maxSources: z.int().min(1).max(1000).default(200).describe("The sources beyond these are left out"),
  maxChunkTokens: z.int().min(100).max(32_000).default(USUAL_CHUNK_TOKENS),
  tokenBudget: z
    .int()
    .positive()
    .default(60_000)
    .describe("What the reader of the package has room for. Nothing is left out because of it"),
});
export type ContextPackageBudget = z.infer<typeof ContextPackageBudgetSchema>;

export const ContextPackageDeliveryModeSchema = z.enum(["internal", "mcp-resource"]);

export const ContextPackageDeliverySchema = z.discriminatedUnion("mode", [
  z.object({ mode: z.literal("internal"), includePromptPacket: z.boolean().optional() }),
  /** For AI programs outside. Whatever the AI may not read stays out of the package. */
  z.object({ mode: z.literal("mcp-resource") }),
]);
export type ContextPackageDelivery = z.infer<typeof ContextPackageDeliverySchema>;

const OfVaultSchema = z.object({ vaultId: z.string().min(1) });

export const PreviewContextPackageRequestSchema = OfVaultSchema.extend({
  selectors: z.array(SourceSelectorSchema),
  profile: ContextPackageProfileSchema.default("full-content.v1"),
  budget: ContextPackageBudgetSchema.prefault({}),
  deliveries: z.array(ContextPackageDeliverySchema).default([{ mode: "internal" }]),
});
export type PreviewContextPackageRequest = z.infer<typeof PreviewContextPackageRequestSchema>;

export const GenerateContextPackageRequestSchema = PreviewContextPackageRequestSchema.extend({
  title: z.string().trim().min(1).max(200).optional().describe("By which people know the package"),
});
export type GenerateContextPackageRequest = z.infer<typeof GenerateContextPackageRequestSchema>;

/** Named by either id. */
export const OfContextPackageSchema = OfVaultSchema.extend({
  packageId: z.string().min(1).optional(),
  jobId: z.string().min(1).optional(),
});
export type OfContextPackage = z.infer<typeof OfContextPackageSchema>;

export const DeleteContextPackageRequestSchema = OfVaultSchema.extend({ jobId: z.string().min(1) });
export type DeleteContextPackageRequest = z.infer<typeof DeleteContextPackageRequestSchema>;

export const ContextPackageStatusSchema = z.enum(["queued", "running", "succeeded", "failed", "canceled"]);
export type ContextPackageStatus = z.infer<typeof ContextPackageStatusSchema>;

export const ListContextPackagesRequestSchema = OfVaultSchema.extend({
  limit: z.int().optional().describe("25 unless it is given, and at most 100"),
  status: ContextPackageStatusSchema.optional(),
});
export type ListContextPackagesRequest = z.infer<typeof ListContextPackagesRequestSchema>;

export const CancelContextPackageRequestSchema = OfVaultSchema.extend({ jobId: z.string().min(1) });
export type CancelContextPackageRequest = z.infer<typeof CancelContextPackageRequestSchema>;

/** Named by either the chunk's id or its reference in the manifest. */
export const ReadContextPackageArtifactRequestSchema = OfVaultSchema.extend({
  packageId: z.string().min(1),
  artifactRef: z.string().optional(),
  chunkId: z.string().optional(),
});
export type ReadContextPackageArtifactRequest = z.infer<typeof ReadContextPackageArtifactRequestSchema>;
