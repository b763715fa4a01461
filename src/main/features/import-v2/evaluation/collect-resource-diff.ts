/*
 * Joins the attachment changes recorded by the cleanup stage with what the datastore's telemetry
 * knows about its index and a replayed reconciliation.
 */
import type { ResourceDiffReport } from "../../../../../shared/imports/resource-diff-report.ts";
import type { ResourceCommitTelemetry } from "../packages/resource-diff.ts";
import type { EvaluationReportInput } from "./evaluation-report-input.ts";

/** Null for an import that can't have attachments. */
export function collectResourceDiff({
  pipelineContext,
  datastoreGuid,
  datastoreTelemetry,
}: EvaluationReportInput): ResourceDiffReport | null {
  const diff = pipelineContext.getStageMetadata<Partial<ResourceCommitTelemetry>>("cleanup")?.resourceDiff;
  if (!diff) return null;
  // Without telemetry the flag from the diff decides alone.
  const rebuiltOnOpen = datastoreTelemetry?.getIndexRebuildState(datastoreGuid).rebuiltOnOpen ?? false;
  // Either side may report a rebuild. Of each resurrected source only the two named fields reach
  // the report.
  return {
    ...diff,
    indexRebuiltOnOpen: diff.indexRebuiltOnOpen || rebuiltOnOpen,
    resurrectSources: diff.resurrectSources.map(({ hashFilename, sourceEventSequence }) => ({
      hashFilename,
      sourceEventSequence,
    })),
    reconciliationReplayed: datastoreTelemetry?.consumeReconciliationOutcome(datastoreGuid) ?? null,
  };
}
