/*
 * Hands the listing of a conversation's artifacts to a worker thread, so the reading happens off
 * the caller's thread. One pool is shared by all requests in this module, and log records that
 * come back from it go on to the log routing.
 */
import type { ThreadArtifact } from "../../../../../../shared/agent/thread-artifact.ts";
import { locateWorkerScript } from "../../../../core/workers/locate-worker-script.ts";
import { routeWorkerLogs } from "../../../../core/workers/route-worker-logs.ts";
import { ThreadPool } from "../../../../core/workers/thread-pool.ts";
import { isLogRecord } from "../../../../core/workers/worker-result.ts";
import type { ThreadArtifactTask } from "./thread-artifact-task.ts";

const WORKER = locateWorkerScript("thread-artifact-worker.ts");
const IDLE_TIMEOUT_MS = 60_000;

let thread: ThreadPool<ThreadArtifactTask, ThreadArtifact[]> | undefined;

/** Whoever asks has been checked. An idle thread ends by itself. */
export function readThreadArtifacts(task: ThreadArtifactTask): Promise<ThreadArtifact[]> {
  // Made on the first request, so that importing the module starts no pool. Later requests reuse
  // it.
  thread ??= startThread();
  return thread.run(task);
}

function startThread(): ThreadPool<ThreadArtifactTask, ThreadArtifact[]> {
  const pool = new ThreadPool<ThreadArtifactTask, ThreadArtifact[]>({
    filename: WORKER,
    idleTimeout: IDLE_TIMEOUT_MS,
  });
  pool.on("message", (message) => {
    // Other messages on this channel are passed over.
    if (isLogRecord(message)) routeWorkerLogs("thread-artifacts", undefined, [message]);
  });
  return pool;
}
