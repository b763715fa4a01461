import { Piscina } from "piscina";
import { locateWorkerScript } from "../../core/workers/locate-worker-script.ts";
import type { OverwritingTask } from "./overwriting-task.ts";

const WORKER = locateWorkerScript("overwriting-worker.ts");

export async function overwriteInThread(...tasks: readonly OverwritingTask[]): Promise<void> {
  const thread = new Piscina<OverwritingTask, void>({ filename: WORKER, minThreads: 0, maxThreads: 1 });
  try {
    for (const task of tasks) await thread.run(task);
  } finally {
    await thread.destroy();
  }
}
