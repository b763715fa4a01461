/*
 * Builds, from an export's task, what another thread needs to work on pieces: its own connection
 * to the working database, its own transformers and logger, and a token that follows the task's
 * cancel signal.
 */
import { createConsoleLogger } from "../console-logger.ts";
import type { ExportTask } from "../pipeline/export-task.ts";
import { watchCancellation } from "../pipeline/watch-cancellation.ts";
import { createDefaultTransformerRegistry } from "../transform/create-default-transformer-registry.ts";
import { ExportTempDatabase } from "../working-database/export-temp-database.ts";
import type { PieceContext } from "./piece-context.ts";

/** For a thread that works beside that of the export. It lasts as long as the thread. */
export function openPieceContext(task: ExportTask): PieceContext {
  const { exportId, input, workingDatabasePath: dbPath, cancelSignal, debug } = task;
  const tempDb = new ExportTempDatabase({ dbPath, exportId });
  // Opened before the context is handed out, so the first piece can query at once. Nothing here
  // closes it.
  tempDb.openForReading();
  const { targetFormat } = input;
  return {
    exportId,
    input,
    tempDb,
    targetFormat,
    services: { transformRegistry: createDefaultTransformerRegistry([targetFormat]) },
    logger: createConsoleLogger(exportId, debug),
    cancellationToken: watchCancellation(cancelSignal),
  };
}
