import type { EvaluationReport } from "../../../../../shared/imports/evaluation-report.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";
import type { NormalizedCounts } from "../counters/normalized-counts.ts";

/** Everything that an evaluator knows of one import. */
export interface NativeEvaluationEvidence {
  readonly datasourceName: string;
  readonly datastoreGuid: string;
  readonly operationCorrelationId: string;
  readonly eventSequence: number | null;
  readonly eventPackagePath: string | null;
  readonly pluginVersion: string | null;
  readonly reportSchemaVersion: string | null;
  /** What the importer itself counted in the source. */
  readonly pluginSourceAnalysis: PlainRecord | null;
  readonly report: EvaluationReport | null;
  /** What the vault holds of the import. */
  readonly normalizedCounts: Partial<NormalizedCounts> | null;
  /** Whether the import kept what it was made from, so that its counts can be checked. */
  readonly hasSourceArtifactReceipt: boolean;
  readonly warnings: readonly string[];
}
