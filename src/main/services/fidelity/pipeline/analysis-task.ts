import type { ReceivedLogRecord } from "../../../core/workers/worker-result.ts";
import type { FidelityPipelineInput } from "./fidelity-pipeline-input.ts";
import type { FidelityPipelineOutcome } from "./fidelity-pipeline-outcome.ts";

/** What the thread of an analysis is given. */
export interface AnalysisTask
  extends Omit<FidelityPipelineInput, "sourceFilePath" | "furtherSourceFiles" | "evaluationReport"> {
  readonly vaultDatabasePath: string;
  /** The vault's data folder. It may be on a drive that isn't connected. */
  readonly vaultPath: string | null;
  /** Said of an earlier thread that ended over the source: this one leaves the source alone. */
  readonly earlierFailure?: string;
}

/** What the thread tells the main part. The outcome comes last. */
export type AnalysisMessage =
  { readonly outcome: FidelityPipelineOutcome } | (ReceivedLogRecord & { readonly outcome?: undefined });
