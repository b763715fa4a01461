import { z } from "zod";
import { FidelityGradeSchema } from "./fidelity-grade.ts";

/** Where a count comes from, which decides how far it is trusted. */
export const EvidenceProvenanceSchema = z.enum([
  "raw_source_scan",
  "plugin_source_analysis",
  "plugin_self_report",
  "normalized_output",
  "resource_store",
  "legacy_diagnostic",
]);
export type EvidenceProvenance = z.infer<typeof EvidenceProvenanceSchema>;

/** An "unsupported" category is shown but never judged. */
export const NativeRequirementSchema = z.enum(["required", "optional", "unsupported"]);
export type NativeRequirement = z.infer<typeof NativeRequirementSchema>;

export const NativeCaveatSchema = z.object({
  code: z.string(),
  /** What limits trust keeps an import from an "A". */
  severity: z.enum(["limits_trust", "informational"]),
  message: z.string(),
  /** On what was found in a single category. */
  categoryId: z.string().optional(),
  /** The counts that gave rise to it. */
  details: z.record(z.string(), z.number().nullable()).optional(),
});
export type NativeCaveat = z.infer<typeof NativeCaveatSchema>;

export const NativeCategoryResultSchema = z.object({
  categoryId: z.string(),
  label: z.string(),
  sourceCount: z.number().nullable(),
  normalizedCount: z.number().nullable(),
  status: z.enum(["passed", "degraded", "failed", "unknown", "unsupported"]),
  requirement: NativeRequirementSchema,
  evidenceRefs: z.array(z.string()),
  caveats: z.array(NativeCaveatSchema),
  /** The best grade that this category leaves to the import. */
  gradeCap: FidelityGradeSchema.nullable().optional(),
});
export type NativeCategoryResult = z.infer<typeof NativeCategoryResultSchema>;

export const NativeEvidenceSourceSchema = z.object({
  id: z.string(),
  label: z.string(),
  provenance: EvidenceProvenanceSchema,
});
export type NativeEvidenceSource = z.infer<typeof NativeEvidenceSourceSchema>;

export const NativeVerdictSchema = z.enum(["passed", "minor_issues", "degraded", "failed", "not_evaluated"]);
export type NativeVerdict = z.infer<typeof NativeVerdictSchema>;

export const NativeEvaluationResultSchema = z.object({
  schemaVersion: z.string(),
  evaluatorId: z.string(),
  evaluatorVersion: z.string(),
  evaluatorActivation: z.enum(["graduated", "unavailable", "failed"]),
  datasourceName: z.string(),
  operationCorrelationId: z.string(),
  importId: z.string(),
  datastoreGuid: z.string(),
  eventSequence: z.number().nullable(),
  eventPackagePath: z.string().nullable(),
  pluginVersion: z.string().nullable(),
  reportSchemaVersion: z.string().nullable(),
  /** Null exactly when the verdict is "not_evaluated". */
  grade: FidelityGradeSchema.nullable(),
  verdict: NativeVerdictSchema,
  summary: z.string(),
  categoryResults: z.array(NativeCategoryResultSchema),
  caveats: z.array(NativeCaveatSchema),
  evidenceRefs: z.array(NativeEvidenceSourceSchema),
});
export type NativeEvaluationResult = z.infer<typeof NativeEvaluationResultSchema>;
