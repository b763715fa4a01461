/*
 * Starts a pre-scan of a folder on a pool of worker threads and hands back the promise of its
 * result. The pool is made by the first call and shared by later ones.
 */
import type { FolderScanTask } from "../../../../../../workers/folder-scan-worker.ts";
import { locateWorkerScript } from "../../../../../core/workers/locate-worker-script.ts";
import { ThreadPool } from "../../../../../core/workers/thread-pool.ts";
import type { PreScanResult } from "./pre-scan.ts";

const WORKER = locateWorkerScript("folder-scan-worker.ts");
const MAX_THREADS = 2;
const IDLE_TIMEOUT_MS = 10_000;

/**
 * Stays undefined until somebody scans, so that loading the module starts no thread.
 */
let threads: ThreadPool<FolderScanTask, PreScanResult> | undefined;

/** A walk keeps its thread busy, which must not be that of the windows. */
export function preScanInThread(
  rootPath: string,
  options: FolderScanTask["options"],
): Promise<PreScanResult> {
  threads ??= new ThreadPool({ filename: WORKER, maxThreads: MAX_THREADS, idleTimeout: IDLE_TIMEOUT_MS });
  return threads.run({ rootPath, options });
}
