import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import type { DatastoreSubsystem } from "../../../services/datastore/datastore-subsystem.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { StageLogger } from "../framework/stage-logger.ts";
import type { TempDatabase } from "../framework/temp-database.ts";

export type DatastoreTelemetry = Pick<
  DatastoreSubsystem,
  "consumeReconciliationOutcome" | "getIndexRebuildState"
>;

export interface EvaluationReportInput {
  readonly tempDb: TempDatabase;
  readonly pipelineContext: PipelineContext;
  readonly importId: string;
  readonly datastoreGuid: string;
  readonly datasourceName: string;
  readonly importType: string;
  readonly statistics: ImportStatistics;
  readonly datastoreTelemetry?: DatastoreTelemetry;
  readonly logger: StageLogger;
}

/** Tells what an import made of its source. A section that can't be measured is null. */
export async function buildEvaluationReport(_input: EvaluationReportInput): Promise<Record<string, unknown>> {
  throw new Error("Not written yet");
}
