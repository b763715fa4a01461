import type { EvaluationReport } from "../../../../../shared/imports/evaluation-report.ts";

/** What is known of the import that is analysed. */
export interface FidelityPipelineInput {
  readonly datasourceName: string;
  readonly datastoreGuid: string;
  /** The kept copy of what was imported, a file or a folder. */
  readonly sourceFilePath: string | null;
  /** Those that came along with it, where an import was given several files. */
  readonly furtherSourceFiles?: readonly string[];
  readonly vaultId: string;
  readonly correlationId: string;
  readonly eventSequence: number | null;
  readonly eventPackagePath: string | null;
  readonly evaluationReport: EvaluationReport | null;
}
