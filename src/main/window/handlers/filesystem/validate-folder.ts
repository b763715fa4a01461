import { EncodedAnswer } from "../../../../../shared/encoded-answer.ts";
import type { FolderTreeTask } from "../../../../workers/folder-tree-worker.ts";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../../core/workers/thread-pool.ts";

const WORKER = locateWorkerScript("folder-tree-worker.ts");
const MAX_THREADS = 2;
const IDLE_TIMEOUT_MS = 10_000;

let threads: ThreadPool<FolderTreeTask, Uint8Array> | undefined;

/** The `PathValidation` of a folder that is there, with everything below it, or as many entries as are wanted. */
export async function validateFolder(path: string, mostEntries?: number): Promise<EncodedAnswer> {
  threads ??= new ThreadPool({ filename: WORKER, maxThreads: MAX_THREADS, idleTimeout: IDLE_TIMEOUT_MS });
  return new EncodedAnswer(await threads.run({ path, mostEntries }));
}
