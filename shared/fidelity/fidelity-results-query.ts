import { z } from "zod";
import { FidelityAnalysisResultSchema } from "./fidelity-analysis-result.ts";

/** Names an import, or a datastore for the newest of its imports. */
export const FidelityResultsQuerySchema = z.object({
  vaultId: z.string(),
  operationCorrelationId: z.string().optional(),
  datastoreGuid: z.string().optional(),
  eventSequence: z.int().optional(),
});
export type FidelityResultsQuery = z.infer<typeof FidelityResultsQuerySchema>;

export const FidelityResultsAnswerSchema = z.object({ result: FidelityAnalysisResultSchema.nullable() });
export type FidelityResultsAnswer = z.infer<typeof FidelityResultsAnswerSchema>;
