import { join } from "node:path";
import { routeWorkerLogs } from "../../../core/workers/route-worker-logs.ts";
import { ThreadPool } from "../../../core/workers/thread-pool.ts";
import type {
  RehydrateEnvelope,
  RehydrateProgress,
  RehydrateResult,
  RehydrateTask,
  RehydrateTaskData,
} from "../../../features/import-v2/pipeline/rehydration/rehydrate-task.ts";

export interface RehydrateWorkerRun {
  /** The worker's script. */
  readonly entry: string;
  readonly data: RehydrateTaskData;
  readonly databasePath: string;
  readonly databaseFolder: string;
  readonly userId: string;
  readonly signal?: AbortSignal | undefined;
  readonly onProgress?: (percent: number) => void;
}

const IDLE_TIMEOUT_MS = 30_000;
const MEMORY_LIMITS = { maxOldGenerationSizeMb: 2048, maxYoungGenerationSizeMb: 512 };

/** Has a thread of its own load a datastore, which gives back all its memory at the end. */
export async function runRehydrateWorker(run: RehydrateWorkerRun): Promise<RehydrateResult> {
  const { entry, data, signal, onProgress } = run;
  const pool = new ThreadPool<RehydrateTask, RehydrateEnvelope>({
    idleTimeout: IDLE_TIMEOUT_MS,
    resourceLimits: MEMORY_LIMITS,
  });
  pool.on("message", ({ percent }: RehydrateProgress) => onProgress?.(percent));
  try {
    const { data: result, _workerLogs } = await pool.run(toTask(run), {
      filename: entry,
      ...(signal && { signal }),
    });
    routeWorkerLogs("rehydrate", data.importId, _workerLogs);
    return result;
  } finally {
    await pool.destroy();
  }
}

function toTask({ data, databasePath, databaseFolder, userId }: RehydrateWorkerRun): RehydrateTask {
  const { importId, vaultId, vaultPath, csvPath } = data;
  return {
    taskId: importId,
    poolType: "plugin",
    executionContext: {
      userId,
      vaultId,
      vaultPath,
      dbPath: databasePath,
      readablePaths: [vaultPath, databaseFolder],
      writablePaths: [vaultPath, databaseFolder, databasePath],
      tempDir: join(databaseFolder, ".temp"),
      importSourcePath: csvPath,
      externalResourcesPath: "",
    },
    data,
  };
}
