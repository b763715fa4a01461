import { Piscina } from "piscina";
import { locateWorkerScript } from "../../../../core/workers/locate-worker-script.ts";
import type { MemoryCopyResults, MemoryCopyTask } from "./memory-copy-task.ts";

const WORKER = locateWorkerScript("memory-copy-worker.ts");

export async function copyInThread<Task extends MemoryCopyTask>(
  task: Task,
): Promise<MemoryCopyResults[Task["kind"]]> {
  const thread = new Piscina({ filename: WORKER, minThreads: 0, maxThreads: 1 });
  try {
    return await thread.run(task);
  } finally {
    await thread.destroy();
  }
}
