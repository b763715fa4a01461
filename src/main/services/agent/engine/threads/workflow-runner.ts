import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { isRecord } from "../../../../libs/parse-record.ts";
import type { AgentJob } from "../../jobs/agent-job.ts";
import type { PipelineEvent } from "../../workflows/create-sequential-pipeline.ts";
import type { WorkflowRegistry } from "../../workflows/workflow-registry.ts";
import { keepWorkflowAnswer, type WorkflowAnswerParts } from "../turns/keep-workflow-answer.ts";

export interface WorkflowRunnerParts extends WorkflowAnswerParts {
  readonly workflows: Pick<WorkflowRegistry, "get">;
}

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

  async executeWorkflowJob(job: AgentJob, signal: AbortSignal): Promise<void> {
    const { publisher, workflows } = this.#parts;
    const executionId = job.id;
    const workflowId = String(job.input.workflowId);
    const workflow = workflows.get(workflowId);
    if (!workflow) throw new Error(`Workflow not found: ${workflowId}`);
    this.#logger.info("Execution bridge: starting workflow", { executionId, workflowId });
    let output: unknown = null;
    const events = workflow.execute(job.input.input, buildToolContext(job, signal));
    for await (const event of events as AsyncIterable<PipelineEvent>) {
      signal.throwIfAborted();
      if (event.type === "pipeline:complete") output = event.finalOutput;
      else this.#tellStep(executionId, event);
    }
    const threadId = job.metadata?.threadId;
    if (typeof threadId === "string") {
      await keepWorkflowAnswer(this.#parts, { executionId, threadId, output });
    }
    publisher.publish(AgentEventType.STREAM_COMPLETE, {
      ...{ executionId, content: JSON.stringify(output ?? null), finishReason: "workflow_complete" },
    });
    this.#logger.info("Execution bridge: workflow completed", { executionId, workflowId });
  }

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

function buildToolContext({ id: runId, metadata }: AgentJob, abortSignal: AbortSignal) {
  const context = isRecord(metadata?.context) ? metadata.context : {};
  const { vaultId = "", threadId = "", agentId = "", scopeParams = {} } = context;
  return { vaultId, threadId, agentId, scopeParams, runId, abortSignal, ...SURROUNDINGS };
}
