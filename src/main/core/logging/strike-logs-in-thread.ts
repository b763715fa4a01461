import { locateWorkerScript } from "../workers/locate-worker-script.ts";
import { ThreadPool } from "../workers/thread-pool.ts";
import { OTelLoggerFactory } from "./otel-logger-factory.ts";
import type { StrikingTask } from "./strike-log-lines.ts";

const WORKER = locateWorkerScript("log-striking-worker.ts");

const logger = OTelLoggerFactory.getLogger("kestrune.services.log-cleanup");

/** Takes out of the logs what tells of things that are gone. Fails only once the signal aborts. */
export async function strikeLogsInThread(task: StrikingTask, signal: AbortSignal): Promise<void> {
  const thread = new ThreadPool<StrikingTask, string[]>({ filename: WORKER });
  try {
    const failures = await thread.run(task, { signal });
    if (failures.length > 0) logger.warn("Some logs may still tell of what was deleted", { failures });
  } finally {
    await thread.destroy();
  }
}
