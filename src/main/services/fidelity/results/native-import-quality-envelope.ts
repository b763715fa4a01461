/*
 * Writes and reads the text in raw_comparison_data, which is either a bare result or an envelope
 * with the native evaluation beside the result. Only the envelope is written, while reading tries
 * the bare form first. If the envelope's own result is invalid, the caller's readFromColumns
 * supplies one.
 */
import { z } from "zod";
import {
  type FidelityAnalysisResult,
  FidelityAnalysisResultSchema,
} from "../../../../../shared/fidelity/fidelity-analysis-result.ts";
import { NativeEvaluationResultSchema } from "../../../../../shared/fidelity/native-evaluation.ts";

const SCHEMA_VERSION = "native-import-quality-envelope/v1";

/**
 * The inner result is left unknown, so that a damaged one doesn't void the envelope and its native
 * evaluation still counts.
 */
export const NativeImportQualityEnvelopeSchema = z.object({
  schemaVersion: z.literal(SCHEMA_VERSION),
  legacyDiagnostics: z.object({ fidelityResult: z.unknown() }).optional(),
  nativeEvaluation: NativeEvaluationResultSchema.nullable(),
});
type NativeImportQualityEnvelope = z.infer<typeof NativeImportQualityEnvelopeSchema>;

export function serializeRawComparisonData(result: FidelityAnalysisResult): string {
  return JSON.stringify({
    schemaVersion: SCHEMA_VERSION,
    legacyDiagnostics: { fidelityResult: result },
    nativeEvaluation: result.nativeEvaluation ?? null,
  } satisfies NativeImportQualityEnvelope);
}

/** Whichever form the text has; nothing when it has neither. The native grade holds where there is one. */
export function parseRawComparisonData(
  text: string,
  readFromColumns: () => FidelityAnalysisResult,
): FidelityAnalysisResult | undefined {
  // Text that isn't JSON becomes undefined, which neither schema accepts.
  const data = parseJson(text);
  const bare = FidelityAnalysisResultSchema.safeParse(data);
  if (bare.success) return bare.data;
  const envelope = NativeImportQualityEnvelopeSchema.safeParse(data);
  if (!envelope.success) return undefined;
  const { legacyDiagnostics, nativeEvaluation } = envelope.data;
  const kept = FidelityAnalysisResultSchema.safeParse(legacyDiagnostics?.fidelityResult);
  const result = kept.success ? kept.data : readFromColumns();
  // A native B replaces an A; without an evaluation, or with a null grade in it, the A stays.
  return { ...result, nativeEvaluation, overallGrade: nativeEvaluation?.grade ?? result.overallGrade };
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
