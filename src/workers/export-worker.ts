/*
 * Runs one export as the thread loads, posting its messages to the parent as they come and the
 * result last.
 */
import { parentPort, workerData } from "node:worker_threads";
import { runExport } from "../main/services/export/pipeline/run-export.ts";

const result = await runExport(workerData, (message) => parentPort?.postMessage(message));
parentPort?.postMessage({ type: "result", result });
