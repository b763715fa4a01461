import { locateWorkerScript } from "../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../core/workers/thread-pool.ts";
import type { OverwritingTask } from "./overwriting-task.ts";

const WORKER = locateWorkerScript("overwriting-worker.ts");

/** Once the signal aborts, it fails: whatever is left is to be done another time. */
export async function overwriteInThread(
  tasks: readonly OverwritingTask[],
  signal?: AbortSignal,
): Promise<void> {
  const thread = new ThreadPool<OverwritingTask, void>({ filename: WORKER });
  try {
    for (const task of tasks) await thread.run(task, signal && { signal });
  } finally {
    await thread.destroy();
  }
}
