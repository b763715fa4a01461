import { z } from "zod";

export const ScopeRuleTypeSchema = z.enum(["datasource", "datastore", "saved_search"]);

/** An exclusion always wins. */
export const ScopeRuleActionSchema = z.enum(["include", "exclude"]);

export const ScopeRuleMetadataSchema = z.record(z.string(), z.unknown());

export const ProposedScopeRuleSchema = z.object({
  ruleType: ScopeRuleTypeSchema,
  action: ScopeRuleActionSchema,
  /** The row key of a datasource or datastore. A saved search without a `query` has one in SQLite's full-text syntax. */
  targetId: z.string().min(1),
  /** Orders the rules for the eye alone. */
  priority: z.int().optional(),
  /** The `query` of a saved search is what somebody typed, and found as any search finds it. */
  metadata: ScopeRuleMetadataSchema.nullable().optional(),
});
export type ProposedScopeRule = z.infer<typeof ProposedScopeRuleSchema>;

export const ScopeRuleResponseSchema = z.object({
  _id: z.int(),
  projectId: z.int(),
  ruleType: ScopeRuleTypeSchema,
  action: ScopeRuleActionSchema,
  targetId: z.string(),
  priority: z.int(),
  createdAt: z.number(),
  metadata: ScopeRuleMetadataSchema.nullable(),
  /** Missing where the target is gone. */
  targetName: z.string().optional(),
});
export type ScopeRuleResponse = z.infer<typeof ScopeRuleResponseSchema>;

export const ScopeRuleFilterSchema = z.object({
  ruleType: ScopeRuleTypeSchema.optional(),
  action: ScopeRuleActionSchema.optional(),
});
export type ScopeRuleFilter = z.infer<typeof ScopeRuleFilterSchema>;

export const ScopeRuleChangesSchema = ProposedScopeRuleSchema.pick({ priority: true, metadata: true });
export type ScopeRuleChanges = z.infer<typeof ScopeRuleChangesSchema>;

/** The conversations that a new rule would let read more. */
export const DetectScopeWideningResponseSchema = z.object({
  wouldWiden: z.boolean(),
  affectedThreadIds: z.array(z.string()),
  /** They have not begun yet, and will begin with the wider scope. */
  unlockedThreadIds: z.array(z.string()),
  /** What the conversations are called, by id. */
  threadTitles: z.record(z.string(), z.string()).optional(),
});
export type DetectScopeWideningResponse = z.infer<typeof DetectScopeWideningResponseSchema>;
