import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import type { AgentJob } from "../../jobs/agent-job.ts";
import type { ToolRateLimitPolicy } from "../../policy/tool-rate-limit-policy.ts";
import type { EnginePublisher } from "../engine-publisher.ts";
import type { LiveAnswers } from "../live-answers.ts";
import type { ThreadSettlements } from "../thread-settlements.ts";
import type { JobManager } from "./job-manager.ts";
import { withoutUploads } from "./without-uploads.ts";

export interface JobEventParts {
  readonly jobManager: JobManager;
  readonly publisher: Pick<EnginePublisher, "publish">;
  readonly settlements: ThreadSettlements;
  readonly answers: LiveAnswers;
  readonly toolRateLimitPolicy: Pick<ToolRateLimitPolicy, "clearExecution">;
}

const { EXECUTION_QUEUED, EXECUTION_STARTED, EXECUTION_PAUSED, EXECUTION_RESUMED } = AgentEventType;
const { EXECUTION_COMPLETED, EXECUTION_FAILED, EXECUTION_CANCELLED } = AgentEventType;

/** Tells the window and others what happens to jobs, unless their runs have told it. */
export class JobEvents {
  readonly #parts: JobEventParts;
  readonly #submittedSettlements = new Map<string, () => void>();

  constructor(parts: JobEventParts) {
    this.#parts = parts;
    this.#bindJobEvents(parts.jobManager);
  }

  dispose(): void {
    this.#parts.jobManager.removeAllListeners();
  }

  #bindJobEvents(jobs: JobManager): void {
    jobs.on("job:created", (job) => this.#announce(job));
    jobs.on("job:started", (job) => {
      if (job.type === "chat") this.#parts.answers.begin(job.id);
      else this.#publish(EXECUTION_STARTED, job);
    });
    jobs.on("job:completed", (jobId) => this.#tellEnd(EXECUTION_COMPLETED, jobId));
    jobs.on("job:failed", (jobId) => this.#tellEnd(EXECUTION_FAILED, jobId));
    jobs.on("job:cancelled", (job) => {
      // A run that is stopped tells so itself, as soon as it has.
      const isAnswering = this.#parts.answers.has(job.id);
      this.#end(job.id);
      if (!isAnswering) this.#publish(EXECUTION_CANCELLED, job);
    });
    jobs.on("job:retried", (jobId) => this.#parts.answers.end(jobId));
    jobs.on("job:paused", (job) => {
      this.#parts.answers.end(job.id);
      this.#releaseSubmittedThreadChatSettlement(job.id);
      this.#publish(EXECUTION_PAUSED, job);
    });
    jobs.on("job:resumed", (job) => this.#publish(EXECUTION_RESUMED, job));
    jobs.on("job:standing-by", (job) => this.#publish(EXECUTION_PAUSED, job));
    jobs.on("job:going-on", (job) => this.#publish(EXECUTION_RESUMED, job));
  }

  #announce(job: AgentJob): void {
    const { id: executionId, type } = job;
    const { threadId } = job.input;
    if (type === "chat" && typeof threadId === "string") {
      const release = this.#parts.settlements.markThreadChatActive(threadId);
      this.#submittedSettlements.set(executionId, release);
    }
    this.#parts.publisher.publish(EXECUTION_QUEUED, { executionId, type, threadId }, jobAgentId(job));
  }

  #tellEnd(type: AgentEventType, executionId: string): void {
    const isTold = this.#parts.answers.hasToldEnd(executionId);
    this.#end(executionId);
    if (!isTold) this.#parts.publisher.publish(type, { executionId });
  }

  #end(jobId: string): void {
    this.#parts.toolRateLimitPolicy.clearExecution(jobId);
    this.#releaseSubmittedThreadChatSettlement(jobId);
    this.#parts.answers.end(jobId);
  }

  #releaseSubmittedThreadChatSettlement(jobId: string): void {
    this.#submittedSettlements.get(jobId)?.();
    this.#submittedSettlements.delete(jobId);
  }

  #publish(type: AgentEventType, job: AgentJob): void {
    const data = { job: { ...job, input: withoutUploads(job.input) } };
    this.#parts.publisher.publish(type, data, jobAgentId(job));
  }
}

function jobAgentId({ input }: AgentJob): string | undefined {
  return typeof input.agentId === "string" ? input.agentId : undefined;
}
