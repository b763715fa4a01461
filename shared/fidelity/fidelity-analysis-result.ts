import { z } from "zod";

const AnyRecord = z.record(z.string(), z.unknown());

/** How faithfully a datastore shows what one import was given. */
export const FidelityAnalysisResultSchema = z.object({
  /** "fallback" where the vault alone was looked at. */
  analysisType: z.string(),
  generatedAt: z.string(),
  pluginId: z.string(),
  importId: z.string(),
  datastoreGuid: z.string(),
  dimensions: AnyRecord.nullable(),
  aggregate: AnyRecord.nullable(),
  overallGrade: z.string().nullable(),
  categoryResults: z.array(AnyRecord).nullable(),
  fileResults: z.array(AnyRecord).nullable(),
  telemetry: AnyRecord.optional(),
  fallbackStats: AnyRecord.nullable(),
  nativeEvaluation: AnyRecord.nullable().optional(),
});
export type FidelityAnalysisResult = z.infer<typeof FidelityAnalysisResultSchema>;
