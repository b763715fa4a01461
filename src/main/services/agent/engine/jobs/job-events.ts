import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import type { CentralEventBus } from "../../../../core/event-bus/central-event-bus.ts";
import type { AgentJob } from "../../jobs/agent-job.ts";
import type { ToolRateLimitPolicy } from "../../policy/tool-rate-limit-policy.ts";
import type { EnginePublisher } from "../engine-publisher.ts";
import type { LiveAnswers } from "../live-answers.ts";
import type { ThreadSettlements } from "../thread-settlements.ts";
import type { JobManager } from "./job-manager.ts";
import { withoutUploads } from "./without-uploads.ts";

export interface JobEventParts {
  readonly eventBus: Pick<CentralEventBus, "subscribe">;
  readonly jobManager: JobManager;
  readonly publisher: Pick<EnginePublisher, "publish">;
  readonly settlements: ThreadSettlements;
  readonly answers: LiveAnswers;
  readonly rateLimit: Pick<ToolRateLimitPolicy, "clearExecution">;
}

const ENDS_OF_RUNS = [
  AgentEventType.EXECUTION_COMPLETED,
  AgentEventType.EXECUTION_FAILED,
  AgentEventType.EXECUTION_CANCELLED,
  AgentEventType.STREAM_ABORTED,
];

/** Tells the window and others of what happens to jobs. Gives what ends it. */
export function bindJobEvents(parts: JobEventParts): () => void {
  const { eventBus, jobManager, publisher, settlements, answers, rateLimit } = parts;
  /** The chats whose runs have told of their ends themselves. */
  const chatJobIds = new Set<string>();
  const submittedSettlements = new Map<string, () => void>();

  const releaseSubmittedThreadChatSettlement = (jobId: string) => {
    submittedSettlements.get(jobId)?.();
    submittedSettlements.delete(jobId);
  };
  const publish = (type: AgentEventType, job: AgentJob) =>
    publisher.publish(type, { job: { ...job, input: withoutUploads(job.input) } }, agentOf(job));
  const end = (jobId: string): void => {
    rateLimit.clearExecution(jobId);
    releaseSubmittedThreadChatSettlement(jobId);
    answers.end(jobId);
  };

  jobManager.on("job:created", (job) => {
    const { id: executionId, type, input } = job;
    const { threadId } = input;
    if (type === "chat" && typeof threadId === "string") {
      submittedSettlements.set(executionId, settlements.markThreadChatActive(threadId));
    }
    publisher.publish(AgentEventType.EXECUTION_QUEUED, { executionId, type, threadId }, agentOf(job));
  });
  jobManager.on("job:started", (job) => {
    if (job.type === "chat") answers.begin(job.id);
    else publish(AgentEventType.EXECUTION_STARTED, job);
  });
  jobManager.on("job:completed", (executionId) => {
    end(executionId);
    if (chatJobIds.delete(executionId)) return;
    publisher.publish(AgentEventType.EXECUTION_COMPLETED, { executionId });
  });
  jobManager.on("job:failed", (executionId) => {
    end(executionId);
    if (chatJobIds.delete(executionId)) return;
    publisher.publish(AgentEventType.EXECUTION_FAILED, { executionId });
  });
  jobManager.on("job:cancelled", (job) => {
    // A run that is stopped tells so itself, as soon as it has.
    const isAnswering = answers.has(job.id);
    end(job.id);
    if (!isAnswering) publish(AgentEventType.EXECUTION_CANCELLED, job);
  });
  jobManager.on("job:retried", (jobId) => {
    chatJobIds.delete(jobId);
    answers.end(jobId);
  });
  jobManager.on("job:paused", (job) => {
    chatJobIds.delete(job.id);
    answers.end(job.id);
    releaseSubmittedThreadChatSettlement(job.id);
    publish(AgentEventType.EXECUTION_PAUSED, job);
  });
  jobManager.on("job:resumed", (job) => publish(AgentEventType.EXECUTION_RESUMED, job));

  const unsubscribers = ENDS_OF_RUNS.map((type) =>
    eventBus.subscribe(type, ({ executionId }) => {
      if (executionId && answers.has(executionId)) chatJobIds.add(executionId);
    }),
  );
  return () => {
    for (const unsubscribe of unsubscribers) unsubscribe();
    jobManager.removeAllListeners();
  };
}

function agentOf({ input }: AgentJob): string | undefined {
  return typeof input.agentId === "string" ? input.agentId : undefined;
}
