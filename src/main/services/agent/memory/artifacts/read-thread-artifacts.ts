import { Piscina } from "piscina";
import type { ThreadArtifact } from "../../../../../../shared/agent/thread-artifact.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { locateWorkerScript } from "../../../../core/workers/locate-worker-script.ts";
import { routeWorkerLogs } from "../../../../core/workers/route-worker-logs.ts";
import { isLogRecord } from "../../../../core/workers/worker-result.ts";
import type { ThreadArtifactTask } from "./thread-artifact-task.ts";

const WORKER = locateWorkerScript("thread-artifact-worker.ts");
const IDLE_TIMEOUT_MS = 60_000;

let thread: Piscina<ThreadArtifactTask, ThreadArtifact[]> | undefined;

/** Whoever asks has been checked. An idle thread ends by itself. */
export function readThreadArtifacts(task: ThreadArtifactTask): Promise<ThreadArtifact[]> {
  thread ??= startThread();
  return thread.run(task);
}

function startThread(): Piscina<ThreadArtifactTask, ThreadArtifact[]> {
  const pool = new Piscina<ThreadArtifactTask, ThreadArtifact[]>({
    ...{ filename: WORKER, minThreads: 0, maxThreads: 1, idleTimeout: IDLE_TIMEOUT_MS },
  });
  pool.on("message", (message) => {
    if (isLogRecord(message)) routeWorkerLogs("thread-artifacts", undefined, [message]);
  });
  pool.on("error", (error) => {
    OTelLoggerFactory.getLogger("kestrune.services.agent.thread-artifacts").error("An idle thread failed", {
      error,
    });
  });
  return pool;
}
