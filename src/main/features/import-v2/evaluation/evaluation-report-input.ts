import type { ImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { StageLogger } from "../framework/stage-logger.ts";
import type { TempDatabase } from "../framework/temp-database.ts";
import type { DatastoreTelemetry } from "./datastore-telemetry.ts";

export interface EvaluationReportInput {
  readonly tempDb: TempDatabase;
  readonly pipelineContext: PipelineContext;
  readonly importId: string;
  readonly datastoreGuid: string;
  readonly datasourceName: string;
  readonly importType: string;
  readonly statistics: ImportStatistics;
  readonly datastoreTelemetry?: DatastoreTelemetry | undefined;
  readonly logger: StageLogger;
}
