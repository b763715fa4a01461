import { statSync } from "node:fs";
import { locateWorkerScript } from "../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../core/workers/thread-pool.ts";

const WORKER = locateWorkerScript("optimizing-worker.ts");
/** Smaller files are done with before a thread has started. */
const SMALL_FILE_BYTES = 32 * 1024 * 1024;

/**
 * Does most of what is to be done before a database closes. With a large one that takes seconds, in which the main
 * thread has to go on. Answers whether it was large.
 */
export async function optimizeIfLarge(databasePath: string): Promise<boolean> {
  const size = statSync(databasePath, { throwIfNoEntry: false })?.size ?? 0;
  if (size < SMALL_FILE_BYTES) return false;
  const thread = new ThreadPool<string, void>({ filename: WORKER });
  try {
    await thread.run(databasePath);
  } finally {
    await thread.destroy();
  }
  return true;
}
