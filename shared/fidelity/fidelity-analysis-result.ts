import { z } from "zod";
import { FidelityCategorySummarySchema } from "./category-summary.ts";
import { DimensionMapSchema } from "./dimension-result.ts";
import { FidelityAggregateSchema } from "./fidelity-aggregate.ts";
import { NativeEvaluationResultSchema } from "./native-evaluation.ts";

const AnyRecord = z.record(z.string(), z.unknown());

/** How faithfully a datastore shows what one import was given. */
export const FidelityAnalysisResultSchema = z.object({
  /** "fallback" where only the vault was looked at, "full" where the source was compared with it. */
  analysisType: z.string(),
  generatedAt: z.string(),
  /** The name of the datasource. */
  pluginId: z.string(),
  importId: z.string(),
  datastoreGuid: z.string(),
  dimensions: DimensionMapSchema.nullable(),
  aggregate: FidelityAggregateSchema.nullable(),
  overallGrade: z.string().nullable(),
  categoryResults: z.array(FidelityCategorySummarySchema).nullable(),
  fileResults: z.array(AnyRecord).nullable(),
  telemetry: AnyRecord.optional(),
  fallbackStats: z
    .object({
      totalBlocks: z.number(),
      rootBlocks: z.number(),
      /** 0 to 1. */
      nonEmptyBlockRate: z.number(),
      warningCount: z.number(),
      errorCount: z.number(),
    })
    .nullable(),
  nativeEvaluation: NativeEvaluationResultSchema.nullable().optional(),
});
export type FidelityAnalysisResult = z.infer<typeof FidelityAnalysisResultSchema>;
