import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import type { RunConfig } from "./run-config.ts";

export interface ToolStepContext
  extends Pick<RunConfig, "vaultId" | "scopeParams" | "threadId" | "agentId" | "runId" | "abortSignal"> {
  readonly logger: NamedLogger;
}

/**
 * What a step of a pipeline gets that works inside a run. Its failure is not yet one of the run. Workflows are jobs of
 * their own so far, to which `WorkflowRunner` gives what they need.
 */
export function buildToolStepContext(
  { vaultId, scopeParams, threadId, agentId, runId, abortSignal }: Omit<ToolStepContext, "logger">,
  logger: NamedLogger,
): ToolStepContext {
  return {
    vaultId,
    scopeParams,
    threadId,
    agentId,
    runId,
    abortSignal,
    logger: {
      info: (message, attributes) => logger.info(message, attributes),
      debug: (message, attributes) => logger.debug(message, attributes),
      warn: (message, attributes) => logger.warn(message, attributes),
      error: (message, attributes) => logger.warn(message, attributes),
    },
  };
}
