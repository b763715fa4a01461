import { z } from "zod";
import { ScopeRuleResponseSchema, ScopeRuleTypeSchema } from "./scope-rule.ts";

/** What a project covers right now. */
export const ScopeSummarySchema = z.object({
  datastoreIds: z.array(z.int()),
  /** How many blocks its saved searches have found. */
  searchBlockCount: z.int(),
  totalBlockCount: z.int(),
  /** What each inclusion brings in. */
  ruleContributions: z.array(
    z.object({ ruleId: z.int(), ruleType: ScopeRuleTypeSchema, targetId: z.string(), blockCount: z.int() }),
  ),
  /** When this was counted, in epoch milliseconds. */
  resolvedAt: z.number(),
});
export type ScopeSummary = z.infer<typeof ScopeSummarySchema>;

const CountsSchema = z.object({
  resolvedCount: z.int(),
  totalBlockCount: z.int(),
  searchBlockCount: z.int(),
  /** Whether there are more datastores than the sample has. */
  truncated: z.boolean(),
});

/** Some of the datastores that a project covers, by their ids. */
export const ResolvedMemberPreviewSchema = CountsSchema.extend({
  sample: z.array(z.object({ datastoreId: z.int(), name: z.string() })),
});
export type ResolvedMemberPreview = z.infer<typeof ResolvedMemberPreviewSchema>;

const ScopeManifestItemSchema = z.object({
  datastoreId: z.int(),
  datastoreName: z.string(),
  datasourceId: z.int().nullable(),
  datasourceName: z.string().nullable(),
});
export type ScopeManifestItem = z.infer<typeof ScopeManifestItemSchema>;

/** The same, with where the datastores come from. */
export const ScopeManifestPreviewSchema = CountsSchema.extend({ sample: z.array(ScopeManifestItemSchema) });
export type ScopeManifestPreview = z.infer<typeof ScopeManifestPreviewSchema>;

/** What there is to search in a project, beside its own documents. */
export const ContentScopePreviewSchema = z.object({
  embeddedDatastoreId: z.int(),
  embeddedDatastoreName: z.string().optional(),
  embeddedDatastoreRole: z.literal("project-internal"),
  searchableDatastoreCount: z.int(),
  searchableDatastoreSample: z.array(ScopeManifestItemSchema),
  totalBlockCount: z.int(),
  searchBlockCount: z.int(),
  truncated: z.boolean(),
  searchGuidance: z.enum(["project-eq", "saved-search-block-scope", "none"]),
  emptyReason: z.literal("project-document-only").optional(),
});
export type ContentScopePreview = z.infer<typeof ContentScopePreviewSchema>;

export const ScopeRuleListingSchema = z.object({
  rules: z.array(ScopeRuleResponseSchema),
  preview: ResolvedMemberPreviewSchema,
});
export type ScopeRuleListing = z.infer<typeof ScopeRuleListingSchema>;
