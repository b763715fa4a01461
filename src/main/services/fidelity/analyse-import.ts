import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { AnalysisTask } from "./pipeline/analysis-task.ts";
import type { FidelityPipelineOutcome } from "./pipeline/fidelity-pipeline-outcome.ts";
import { runAnalysisThread } from "./run-analysis-thread.ts";

/** A thread that breaks down, over a huge source for instance, is followed by one that leaves the source alone. */
export async function analyseImport(
  task: AnalysisTask,
  signal: AbortSignal,
  logger: NamedLogger,
): Promise<FidelityPipelineOutcome> {
  try {
    return await runAnalysisThread(task, signal);
  } catch (error) {
    signal.throwIfAborted();
    const earlierFailure = messageOf(error);
    logger.warn("The analysis broke down and goes on without the source", {
      importId: task.correlationId,
      error: earlierFailure,
    });
    return runAnalysisThread({ ...task, earlierFailure }, signal);
  }
}
