/*
 * Runs one analysis in a worker thread and settles once that has exited. The task goes in as
 * workerData, and messages bring back either log entries, which are passed on, or the outcome. An
 * abort terminates the thread, which then counts as a failure unless the outcome had already
 * arrived.
 */
import { Worker } from "node:worker_threads";
import { locateWorkerScript } from "../../core/workers/locate-worker-script.ts";
import { routeWorkerLogs } from "../../core/workers/route-worker-logs.ts";
import type { AnalysisMessage, AnalysisTask } from "./pipeline/analysis-task.ts";
import type { FidelityPipelineOutcome } from "./pipeline/fidelity-pipeline-outcome.ts";

/** A source that needs more is not compared. The thread ends then, not the application. */
const RESOURCE_LIMITS = { maxYoungGenerationSizeMb: 64, maxOldGenerationSizeMb: 2048 };

/** Fails when the thread ends without an outcome. */
export async function runAnalysisThread(
  task: AnalysisTask,
  signal: AbortSignal,
): Promise<FidelityPipelineOutcome> {
  const thread = new Worker(locateWorkerScript("fidelity-worker.ts"), {
    workerData: task,
    resourceLimits: RESOURCE_LIMITS,
  });
  const end = () => void thread.terminate();
  signal.addEventListener("abort", end, { once: true });
  let outcome: FidelityPipelineOutcome | undefined;
  let failure: unknown;
  thread.on("message", (message: AnalysisMessage) => {
    if (message.outcome) outcome = message.outcome;
    else routeWorkerLogs("fidelity", task.correlationId, [message]);
  });
  thread.on("error", (error) => {
    // Only remembered here, since the exit that follows an error is what ends the wait.
    failure = error;
  });
  const exitCode = await new Promise<number>((resolve) => thread.once("exit", resolve));
  signal.removeEventListener("abort", end);
  // An outcome that has arrived counts, even if the thread failed or was terminated afterwards.
  if (outcome) return outcome;
  throw failure ?? new Error(`The thread of the analysis ended with exit code ${exitCode}`);
}
