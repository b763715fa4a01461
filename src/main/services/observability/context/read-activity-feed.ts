import { Piscina } from "piscina";
import type { ThreadActivityFeed } from "../../../../../shared/observability/thread-activity-feed.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../../core/workers/locate-worker-script.ts";
import { routeWorkerLogs } from "../../../core/workers/route-worker-logs.ts";
import { isLogRecord } from "../../../core/workers/worker-result.ts";
import type { ActivityFeedTask } from "./activity-feed-task.ts";

const WORKER = locateWorkerScript("activity-feed-worker.ts");
const IDLE_TIMEOUT_MS = 60_000;

let thread: Piscina<ActivityFeedTask, ThreadActivityFeed> | undefined;

/** In a thread of its own, which ends by itself when nobody asks any more. */
export function readActivityFeed(task: ActivityFeedTask): Promise<ThreadActivityFeed> {
  thread ??= startThread();
  return thread.run(task);
}

function startThread(): Piscina<ActivityFeedTask, ThreadActivityFeed> {
  const pool = new Piscina<ActivityFeedTask, ThreadActivityFeed>({
    ...{ filename: WORKER, minThreads: 0, maxThreads: 1, idleTimeout: IDLE_TIMEOUT_MS },
  });
  pool.on("message", (message) => {
    if (isLogRecord(message)) routeWorkerLogs("activity-feed", undefined, [message]);
  });
  pool.on("error", (error) => {
    OTelLoggerFactory.getLogger("kestrune.services.observability").error("An idle thread failed", { error });
  });
  return pool;
}
