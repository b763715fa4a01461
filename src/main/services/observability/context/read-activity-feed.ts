/*
 * Hands the building of activity feeds to a worker through one pool that the whole module shares.
 * The pool is made at the first request and kept for later ones, and each request gets its own
 * promise.
 */
import type { ThreadActivityFeed } from "../../../../../shared/observability/thread-activity-feed.ts";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { routeWorkerLogs } from "../../../core/workers/route-worker-logs.ts";
import { ThreadPool } from "../../../core/workers/thread-pool.ts";
import { isLogRecord } from "../../../core/workers/worker-result.ts";
import type { ActivityFeedTask } from "./activity-feed-task.ts";

const WORKER = locateWorkerScript("activity-feed-worker.ts");
const IDLE_TIMEOUT_MS = 60_000;

let thread: ThreadPool<ActivityFeedTask, ThreadActivityFeed> | undefined;

/** In a thread of its own, which ends by itself when nobody asks any more. */
export function readActivityFeed(task: ActivityFeedTask): Promise<ThreadActivityFeed> {
  // The variable is set before anything is awaited, so two requests at once cannot start two
  // pools.
  thread ??= startThread();
  return thread.run(task);
}

function startThread(): ThreadPool<ActivityFeedTask, ThreadActivityFeed> {
  const pool = new ThreadPool<ActivityFeedTask, ThreadActivityFeed>({
    filename: WORKER,
    idleTimeout: IDLE_TIMEOUT_MS,
  });
  // Messages that are no log records are ignored here.
  pool.on("message", (message) => {
    if (isLogRecord(message)) routeWorkerLogs("activity-feed", undefined, [message]);
  });
  return pool;
}
