import { parentPort, workerData } from "node:worker_threads";
import { forwardLogs } from "../main/core/workers/forward-logs.ts";
import { runAnalysis } from "../main/services/fidelity/pipeline/run-analysis.ts";

forwardLogs("kestrune.features.fidelity-analysis");

parentPort?.postMessage({ outcome: await runAnalysis(workerData) });
