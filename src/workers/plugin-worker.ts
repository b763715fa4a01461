/*
 * Waits briefly, then reports all source files as processed and names an output file for each.
 * `runWorkerTask` supplies the logger and wraps the report in the envelope of the pool workers.
 */
import { runWorkerTask } from "../main/core/workers/run-worker-task.ts";
import type { WorkerPoolPayload } from "../main/core/workers/worker-payload.ts";
import type { WorkerResultEnvelope } from "../main/core/workers/worker-result.ts";
import { wait } from "../main/libs/wait.ts";

export interface PluginTask {
  readonly pluginId: string;
  readonly pluginType: string;
  readonly sourceFiles: readonly string[];
  readonly outputPath: string;
}

export interface PluginResult {
  readonly processedCount: number;
  readonly outputFiles: readonly string[];
}

const WAIT_MS = 30;

/** Demonstrates a worker that runs a plugin over files. It reads and writes none. */
export default async function pluginWorker(
  payload: WorkerPoolPayload<PluginTask>,
): Promise<WorkerResultEnvelope<PluginResult>> {
  const { taskId, executionContext, data } = payload;
  const { pluginId, pluginType, sourceFiles, outputPath } = data;
  return runWorkerTask(
    payload,
    { loggerName: "kestrune.worker.plugin", workerType: "plugin" },
    async (logger) => {
      logger.info("Plugin task received", {
        taskId,
        actorId: executionContext.actorId,
        pluginId,
        pluginType,
        fileCount: sourceFiles.length,
      });
      await wait(WAIT_MS);
      // Names keep the order of the source files. With the output path `out`, `in/a.txt` becomes
      // `out/a.txt.processed`. A path that ends in a slash has an empty last part, for which `||`
      // puts in `output`, where `??` would keep the empty string.
      return {
        processedCount: sourceFiles.length,
        outputFiles: sourceFiles.map(
          (path) => `${outputPath}/${path.split("/").at(-1) || "output"}.processed`,
        ),
      };
    },
  );
}
