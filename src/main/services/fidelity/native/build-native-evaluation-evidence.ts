/*
 * Fills the gaps in what an import hands over, so that the evidence holds null or an empty list
 * where a field was left out. The report feeds three results: itself, its schema version, and the
 * entry of its pluginEvaluation filed under the datasource's name. That entry is what the
 * contracts read their source counts from.
 */
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import type { NativeEvaluationEvidence } from "./native-evaluation-evidence.ts";

type Known = Pick<NativeEvaluationEvidence, "datasourceName" | "datastoreGuid" | "operationCorrelationId">;
type Optional = Pick<
  NativeEvaluationEvidence,
  "eventSequence" | "eventPackagePath" | "pluginVersion" | "normalizedCounts" | "report" | "warnings"
>;
export type NativeEvidenceFields = Known & Partial<Optional> & { readonly sourceFilePath?: string | null };

export function buildNativeEvaluationEvidence(fields: NativeEvidenceFields): NativeEvaluationEvidence {
  const { datasourceName, datastoreGuid, operationCorrelationId, eventPackagePath } = fields;
  const report = fields.report ?? null;
  // Here ?? keeps a sequence of 0 as it is, whereas the receipt needs at least one of the two
  // paths to be non-empty.
  return {
    datasourceName,
    datastoreGuid,
    operationCorrelationId,
    eventSequence: fields.eventSequence ?? null,
    eventPackagePath: eventPackagePath ?? null,
    pluginVersion: fields.pluginVersion ?? null,
    reportSchemaVersion: report?.schemaVersion ?? null,
    pluginSourceAnalysis: analysisOf(datasourceName, report?.pluginEvaluation),
    report,
    normalizedCounts: fields.normalizedCounts ?? null,
    hasSourceArtifactReceipt: Boolean(fields.sourceFilePath || eventPackagePath),
    warnings: fields.warnings ?? [],
  };
}

/**
 * The own-property test keeps a name such as "constructor" from reaching the prototype. An entry
 * that isn't a record gives null too.
 */
function analysisOf(datasourceName: string, pluginEvaluation: unknown): PlainRecord | null {
  if (!isRecord(pluginEvaluation) || !Object.hasOwn(pluginEvaluation, datasourceName)) return null;
  const analysis = pluginEvaluation[datasourceName];
  return isRecord(analysis) ? analysis : null;
}
