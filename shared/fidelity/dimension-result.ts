import { z } from "zod";

export const FIDELITY_ISSUE_SEVERITIES = ["critical", "high", "medium", "low"] as const;

export const FidelityIssueSchema = z.object({
  severity: z.enum(FIDELITY_ISSUE_SEVERITIES),
  dimension: z.string(),
  description: z.string(),
  /** The title of the record, or the label of the block, that is concerned. */
  record: z.string().optional(),
  /** What the source holds. */
  expected: z.unknown().optional(),
  /** What the vault holds. */
  actual: z.unknown().optional(),
});
export type FidelityIssue = z.infer<typeof FidelityIssueSchema>;

export const DimensionResultSchema = z.object({
  /** 0 to 1. */
  score: z.number(),
  passed: z.boolean(),
  detail: z.record(z.string(), z.unknown()),
  issues: z.array(FidelityIssueSchema),
});
export type DimensionResult = z.infer<typeof DimensionResultSchema>;

export const CORE_DIMENSION_IDS = [
  "recordMatching",
  "textPreservation",
  "structuralElements",
  "timestamps",
  "tags",
  "resourceExtraction",
  "propertyFlags",
  "attributes",
] as const;
export const OPTIONAL_DIMENSION_IDS = ["hierarchy", "entityClassification", "schemaValidation"] as const;
export const DIMENSION_IDS = [
  ...CORE_DIMENSION_IDS,
  ...OPTIONAL_DIMENSION_IDS,
  "componentInventory",
] as const;

export type CoreDimensionId = (typeof CORE_DIMENSION_IDS)[number];
export type OptionalDimensionId = (typeof OPTIONAL_DIMENSION_IDS)[number];
export type DimensionId = (typeof DIMENSION_IDS)[number];

export const DimensionMapSchema = z.partialRecord(z.enum(DIMENSION_IDS), DimensionResultSchema);
/** The dimensions that were measured, in the order of the catalogue. */
export type DimensionMap = z.infer<typeof DimensionMapSchema>;
