/*
 * Runs one fidelity analysis on `workerData` as the thread loads and posts its outcome as the only
 * message sent from here.
 */
import { parentPort, workerData } from "node:worker_threads";
import { forwardLogs } from "../main/core/workers/forward-logs.ts";
import { returningMemory } from "../main/core/workers/returning-memory.ts";
import { runAnalysis } from "../main/services/fidelity/pipeline/run-analysis.ts";

// Comes before the analysis starts, so that its logs are forwarded from the beginning.
forwardLogs("kestrune.features.fidelity-analysis");

const analyse = returningMemory(runAnalysis);
parentPort?.postMessage({ outcome: await analyse(workerData) });
