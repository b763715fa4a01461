import { existsSync } from "node:fs";
import { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { StageLogger } from "../../../features/import-v2/framework/stage-logger.ts";
import { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { PieceThreads } from "../pieces/piece-threads.ts";
import { createDefaultTransformerRegistry } from "../transform/create-default-transformer-registry.ts";
import { ExportTempDatabase } from "../working-database/export-temp-database.ts";
import { createExportStages } from "./create-export-stages.ts";
import { ExportPipelineOrchestrator } from "./export-pipeline-orchestrator.ts";
import type { ExportResult } from "./export-result.ts";
import { ExportStageContext } from "./export-stage-context.ts";
import type { ExportLogLine, ExportMessage, ExportTask } from "./export-task.ts";
import { buildServiceFailure } from "./service-failure.ts";
import { watchCancellation } from "./watch-cancellation.ts";

const PROGRESS_INTERVAL_MS = 100;

/** Runs one export, in a thread of its own: its steps read and write without ever yielding. */
export async function runExport(
  task: ExportTask,
  tell: (message: ExportMessage) => void,
): Promise<ExportResult> {
  const { exportId, input, executionContext, debug } = task;
  const logger = createLogger(tell, debug);
  const vaultDb = new WorkerDbClient({ dbPath: executionContext.dbPath, debug });
  const tempDb = new ExportTempDatabase({ dbPath: task.workingDatabasePath, exportId, debug });
  const threads = new PieceThreads(task);
  try {
    // Connecting would leave an empty database in its place.
    if (!existsSync(executionContext.dbPath)) throw new Error("The vault's database is missing");
    await vaultDb.connect();
    await tempDb.initialize();
    const context = new ExportStageContext({
      exportId,
      correlationId: task.correlationId,
      input,
      tempDb,
      fsApi: new WorkerFsApi({ executionContext, debug }),
      vaultDb,
      logger,
      executionContext,
      cancellationToken: watchCancellation(task.cancelSignal),
      services: { transformRegistry: createDefaultTransformerRegistry([input.targetFormat]), threads },
      onProgress: reportSometimes(tell),
    });
    const orchestrator = new ExportPipelineOrchestrator({ debug, continueOnRecoverableErrors: true });
    orchestrator.registerStages(createExportStages(task.appVersion));
    orchestrator.sortStagesTopologically();
    const result = await orchestrator.execute(context);
    const { success, statistics } = result;
    const { filesCreated, qualityScore } = statistics;
    logger.info("Export completed", { exportId, success, filesCreated, qualityScore });
    return result;
  } catch (error) {
    logger.error("Export failed", error, { exportId });
    return buildServiceFailure(exportId, input, "EXPORT_FAILED", messageOf(error));
  } finally {
    await threads.close();
    await tempDb.close().catch(() => {});
    await vaultDb.close().catch(() => {});
  }
}

// Stages report every document, of which there may be hundreds of thousands.
function reportSometimes(tell: (message: ExportMessage) => void) {
  let lastPercent = -1;
  let lastTime = 0;
  return (percent: number, message: string) => {
    const now = performance.now();
    if (percent === lastPercent && now - lastTime < PROGRESS_INTERVAL_MS) return;
    lastPercent = percent;
    lastTime = now;
    tell({ type: "progress", percent, message });
  };
}

function createLogger(tell: (message: ExportMessage) => void, debug: boolean): StageLogger {
  const log = (line: Omit<ExportLogLine, "type">) => tell({ type: "log", ...line });
  return {
    debug: (message, attributes) => {
      if (debug) log({ level: "debug", message, attributes });
    },
    info: (message, attributes) => log({ level: "info", message, attributes }),
    warn: (message, attributes) => log({ level: "warn", message, attributes }),
    error: (message, error, attributes) => log({ level: "error", message, error, attributes }),
  };
}
