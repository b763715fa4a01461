import { type MessagePort, workerData } from "node:worker_threads";
import { WorkerLoggerAdapter } from "../../../../../../shared/logging/worker-logger-adapter.ts";
import { ProgressPort } from "../progress-port.ts";
import { setRunningImport, watchForCrashes } from "../running-import.ts";

// A thread whose import leaves a promise behind that nobody waits for.
const { port } = workerData as { readonly port: MessagePort };
const logger = WorkerLoggerAdapter.getLogger("kestrune.worker.import-v2");
watchForCrashes();
setRunningImport({ logger, port: new ProgressPort(port), lastStage: () => "diff" });
logger.info("Before the crash");
void Promise.reject({ name: "DiskError", message: "The disk is gone", code: "EDISK" });
