/*
 * Runs a workflow as a job and publishes its steps and its end. If a conversation has asked for
 * it, the result is kept there too, or the reason for a failure once no attempt is left. Before it
 * tells of either, the runner waits for the floor, so a run cut short by the application's end
 * isn't taken for a finished or failed one. Errors are thrown on to the caller in the end, also
 * after they were explained.
 */
import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import { isRecord, type PlainRecord, textOf } from "../../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { maskSecrets } from "../../../../libs/mask-secrets.ts";
import { explanationOf, shouldRetryJob } from "../../errors/failure.ts";
import type { AgentJob } from "../../jobs/agent-job.ts";
import type { PipelineEvent } from "../../workflows/create-sequential-pipeline.ts";
import type { WorkflowRegistry } from "../../workflows/workflow-registry.ts";
import type { RunFloor } from "../jobs/job-manager.ts";
import { attemptStage } from "../turns/attempt-stage.ts";
import {
  explainWorkflowFailure,
  keepWorkflowAnswer,
  type WorkflowAnswerParts,
  type WorkflowAsker,
} from "../turns/keep-workflow-answer.ts";

export interface WorkflowRunnerParts extends WorkflowAnswerParts {
  readonly workflows: Pick<WorkflowRegistry, "get">;
}

/**
 * Calls to these services give undefined, and calls to this logger leave no trace.
 */
const nothing = () => undefined;
/** A workflow finds by itself what it needs of the application, and its progress is told here. */
const SURROUNDINGS = {
  services: { getDatabase: nothing, getVaultContext: nothing, getEmbeddingService: nothing },
  logger: { debug: nothing, info: nothing, warn: nothing, error: nothing },
};

/** Runs workflows as jobs, and tells step by step how far they are. */
export class WorkflowRunner {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine");
  readonly #parts: WorkflowRunnerParts;

  constructor(parts: WorkflowRunnerParts) {
    this.#parts = parts;
  }

  /**
   * The answer is kept before the end is published, so whoever hears of the end can find it in the
   * conversation. An error while keeping it lands in the same catch as one of the workflow.
   */
  async executeWorkflowJob(job: AgentJob, signal: AbortSignal, floor?: RunFloor): Promise<void> {
    const asker = findAsker(job);
    try {
      const output = await this.#run(job, signal);
      // Without its model, a workflow gives less than it should. After the application's end, it begins anew.
      await floor?.whenHeld();
      if (asker) await keepWorkflowAnswer(this.#parts, asker, output);
      this.#tellEnd(job, output);
    } catch (error) {
      // Nor has it failed then.
      if (!signal.aborted) await floor?.whenHeld();
      // Counts the attempt that has just failed: a retryCount of 0 asks about retry 1, and with 3
      // allowed, a count of 3 asks about retry 4.
      const isLastAttempt = !shouldRetryJob(error, job.retryCount + 1, job.maxRetries);
      // The signal is looked at again, since the job may have been cancelled during the wait. A
      // cancelled job gets no explanation.
      if (asker && isLastAttempt && !signal.aborted) await this.#explain(asker, error);
      throw error;
    }
  }

  async #run(job: AgentJob, signal: AbortSignal): Promise<unknown> {
    const executionId = job.id;
    const workflowId = String(job.input.workflowId);
    const workflow = this.#parts.workflows.get(workflowId);
    // Thrown inside the try of the caller, so an asking conversation can be told of this failure
    // like of others.
    if (!workflow) throw new Error(`Workflow not found: ${workflowId}`);
    this.#logger.info("Execution bridge: starting workflow", { executionId, workflowId });
    // Stays null if the pipeline ends without a completing event.
    let output: unknown = null;
    const events = workflow.execute(job.input.input, buildToolContext(job, signal));
    for await (const event of events as AsyncIterable<PipelineEvent>) {
      // Checked with every event, so a cancelled run stops even if its steps ignore the signal,
      // and the event at hand isn't told any more.
      signal.throwIfAborted();
      if (event.type === "pipeline:complete") output = event.finalOutput;
      else this.#tellStep(executionId, event);
    }
    return output;
  }

  async #explain(asker: WorkflowAsker, error: unknown): Promise<void> {
    // The reason ends up as text in a conversation, so secrets are masked before it is handed on.
    const reason = maskSecrets(explanationOf(error));
    await attemptStage(asker.executionId, "Failed to tell why a workflow has failed", () =>
      explainWorkflowFailure(this.#parts, asker, reason),
    );
  }

  #tellEnd({ id: executionId, input }: AgentJob, output: unknown): void {
    this.#parts.publisher.publish(AgentEventType.STREAM_COMPLETE, {
      executionId,
      content: JSON.stringify(output ?? null),
      finishReason: "workflow_complete",
    });
    const { workflowId } = input;
    this.#logger.info("Execution bridge: workflow completed", { executionId, workflowId });
  }

  /**
   * Events of other types are passed over without a word.
   */
  #tellStep(executionId: string, event: PipelineEvent): void {
    const { publisher } = this.#parts;
    if (event.type === "step:start") {
      publisher.publish(AgentEventType.STEP_STARTED, { executionId, stepId: event.stepId });
    } else if (event.type === "step:complete") {
      const { stepId, duration } = event;
      publisher.publish(AgentEventType.STEP_FINISHED, { executionId, stepId, duration });
    }
  }
}

/**
 * Defaults fill in what the job doesn't name, so steps find strings and a record instead of
 * undefined. The signal goes along so that a step can stop in the middle of its work.
 */
function buildToolContext(job: AgentJob, abortSignal: AbortSignal) {
  const { vaultId = "", threadId = "", agentId = "", scopeParams = {} } = contextOf(job);
  return { vaultId, threadId, agentId, scopeParams, runId: job.id, abortSignal, ...SURROUNDINGS };
}

function findAsker(job: AgentJob): WorkflowAsker | undefined {
  const { threadId, vaultId, runExecutionId } = contextOf(job);
  // Without a conversation there is nobody to answer: the run then shows in events alone, and
  // neither a result nor a failure is written down.
  if (typeof threadId !== "string" || threadId === "") return undefined;
  return {
    executionId: job.id,
    threadId,
    vaultId: textOf(vaultId),
    ...(typeof runExecutionId === "string" && { runExecutionId }),
  };
}

/**
 * Gives an empty record for missing metadata or a context of another kind, so callers can take it
 * apart without checks. The values inside remain unchecked.
 */
function contextOf({ metadata }: AgentJob): Readonly<PlainRecord> {
  return isRecord(metadata?.context) ? metadata.context : {};
}
