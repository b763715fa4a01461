import { Worker } from "node:worker_threads";
import { locateWorkerScript } from "../main/core/workers/locate-worker-script.ts";

const MEMORY_LIMIT_BYTES = 1024 ** 3;
const MEMORY_CHECK_INTERVAL_MS = 100;

// A process of its own, since nothing else can stop a statement while it runs. The statement has a thread, so that the
// process notices when the application is gone or the memory goes.
const worker = new Worker(locateWorkerScript("scoped-query-worker.ts"));
worker.on("message", (message) => process.send?.(message));
worker.on("error", end);
process.on("message", (query) => worker.postMessage(query));
process.on("disconnect", end);
setInterval(() => {
  if (process.memoryUsage.rss() > MEMORY_LIMIT_BYTES) end();
}, MEMORY_CHECK_INTERVAL_MS);

function end(): void {
  process.kill(process.pid, "SIGKILL");
}
