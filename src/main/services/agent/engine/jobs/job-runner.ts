import { z } from "zod";
import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import { filledTextOf } from "../../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { maskSecrets } from "../../../../libs/mask-secrets.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { rejectOnAbort } from "../../../../libs/reject-on-abort.ts";
import { cloneWithOverrides } from "../../errors/clone-with-overrides.ts";
import { decorateAgentError } from "../../errors/decorate-agent-error.ts";
import { readFailure, shouldRetryJob } from "../../errors/failure.ts";
import type { AgentJob } from "../../jobs/agent-job.ts";
import type { SQLiteJobStore } from "../../jobs/sqlite-job-store.ts";
import type { EnginePublisher } from "../engine-publisher.ts";
import type { LiveAnswers } from "../live-answers.ts";
import type { ThreadSettlements } from "../thread-settlements.ts";
import type { ChatTurnKeeper } from "../turns/turn-keeper-type.ts";
import { describeJobFailure } from "./describe-job-failure.ts";
import { InterruptedRunError } from "./interrupted-run-error.ts";
import type { JobExecution, RunFloor } from "./job-manager.ts";

export type JobExecutor = (job: AgentJob, signal: AbortSignal, floor: RunFloor) => Promise<void>;

export interface JobRunnerParts {
  /** By the types of jobs. */
  readonly executors: Readonly<Partial<Record<string, JobExecutor>>>;
  /** What a job has to wait for. Nothing where it can begin. */
  readonly findObstacle?: (job: AgentJob) => Promise<{ readonly removal: Promise<void> } | undefined>;
  /** Writes what a chat is to answer into its conversation, where no run does. */
  readonly keepQuestion: (job: AgentJob) => Promise<void>;
  /** Answers in the place of a chat that isn't begun anew, with what it had begun to change. */
  readonly explainInterruption: (job: AgentJob, actionNames: readonly string[]) => Promise<void>;
  readonly store: Pick<SQLiteJobStore, "noteChange">;
  readonly turnKeeper: Pick<ChatTurnKeeper, "hasAnswer">;
  readonly settlements: ThreadSettlements;
  readonly answers: Pick<LiveAnswers, "forget">;
  readonly publisher: Pick<EnginePublisher, "publish">;
}

const MAX_INTERRUPTIONS = 3;

/** What a job remembers of its earlier attempts. */
const AttemptsSchema = z.object({
  interruptions: z.number().default(0),
  changes: z.array(z.string()).default([]),
});

/** Carries out jobs, and sees to it that none is repeated that has changed something. */
export class JobRunner {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine");
  readonly #parts: JobRunnerParts;
  /** Of the jobs that run. */
  readonly #haveChangedSomething = new Set<string>();

  constructor(parts: JobRunnerParts) {
    this.#parts = parts;
  }

  /** To be called before a run changes anything outside its conversation. */
  async noteChange(executionId: string, actionName: string): Promise<void> {
    await this.#parts.store.noteChange(executionId, actionName);
    this.#haveChangedSomething.add(executionId);
  }

  async execute({ job, signal, floor, complete, fail, postpone }: JobExecution): Promise<void> {
    const threadId = filledTextOf(job.input.threadId);
    // A cancelled job has ended before its run.
    const release = threadId ? this.#parts.settlements.markThreadChatActive(threadId) : undefined;
    try {
      const obstacle = await this.#findObstacle(job, signal);
      // What is cancelled has its run tell so.
      if (obstacle && !signal.aborted) return await postpone(obstacle.removal);
      const failure = await this.#run(job, signal, floor);
      await (failure ? fail(failure.error) : complete());
    } catch (error) {
      this.#logger.error("The end of a job could not be recorded", { executionId: job.id, error });
    } finally {
      this.#haveChangedSomething.delete(job.id);
      this.#parts.answers.forget(job.id);
      release?.();
    }
  }

  async #findObstacle(
    job: AgentJob,
    signal: AbortSignal,
  ): Promise<{ readonly removal: Promise<void> } | undefined> {
    const find = async () => this.#parts.findObstacle?.(job);
    // Whatever fails here fails the run as well, which tells why.
    return rejectOnAbort(signal, find).catch(() => undefined);
  }

  async #run(
    job: AgentJob,
    signal: AbortSignal,
    floor: RunFloor,
  ): Promise<{ readonly error: unknown } | undefined> {
    try {
      const execute = this.#parts.executors[job.type];
      if (!execute) throw new Error(`[AgentEngine] Unknown job type: "${job.type}"`);
      if (await this.#mayBegin(job)) await execute(job, signal, floor);
      return undefined;
    } catch (error) {
      // Whoever has stopped it knows.
      return { error: signal.aborted ? error : this.#reportFailure(job, error) };
    }
  }

  async #mayBegin(job: AgentJob): Promise<boolean> {
    const { interruptions, changes } = AttemptsSchema.parse(job.metadata ?? {});
    const hasChangedSomething = changes.length > 0;
    if (!hasChangedSomething && interruptions < MAX_INTERRUPTIONS) return true;
    // Then only the end of the job is missing.
    if (await this.#parts.turnKeeper.hasAnswer(job.id)) return true;
    if (!hasChangedSomething) {
      if (job.type === "chat") await this.#parts.keepQuestion(job);
      throw new InterruptedRunError("Kestrune has ended several times during this, so it isn’t tried again.");
    }
    if (job.type !== "chat") {
      throw new InterruptedRunError(
        "This was interrupted after it had begun to change something. It doesn’t begin anew, so that nothing is done twice.",
      );
    }
    await this.#parts.explainInterruption(job, changes);
    return false;
  }

  #reportFailure(job: AgentJob, thrown: unknown): unknown {
    const { id: executionId, type: jobType, input } = job;
    const agentId = filledTextOf(input.agentId);
    const context = {
      providerId: filledTextOf(input.providerId),
      modelId: filledTextOf(input.modelId),
      threadId: filledTextOf(input.threadId),
    };
    const { name, code, stack } = readFailure(thrown);
    this.#logger.error("Chat job execution failed", {
      executionId,
      jobType,
      ...context,
      agentId,
      errorName: name,
      errorMessage: maskSecrets(messageOf(thrown)),
      errorCode: code,
      errorStack: typeof stack === "string" ? maskSecrets(stack) : undefined,
    });
    const decorated = this.#asUnrepeatable(executionId, this.#decorate(executionId, thrown, context));
    const error = describeJobFailure(thrown, decorated, context.providerId);
    const willRetry = shouldRetryJob(decorated, job.retryCount + 1, job.maxRetries);
    this.#parts.publisher.publish(AgentEventType.STREAM_ERROR, { executionId, error, willRetry }, agentId);
    return decorated;
  }

  #decorate(
    executionId: string,
    thrown: unknown,
    context: Parameters<typeof decorateAgentError>[1],
  ): unknown {
    try {
      return decorateAgentError(thrown, context);
    } catch (error) {
      this.#logger.error("Failed to decorate chat job error", {
        executionId,
        providerId: context.providerId,
        error: messageOf(error),
      });
      return thrown;
    }
  }

  #asUnrepeatable(executionId: string, error: unknown): unknown {
    if (!this.#haveChangedSomething.has(executionId)) return error;
    const failure = typeof error === "object" && error !== null ? error : new Error(messageOf(error));
    return cloneWithOverrides(failure, { retryable: false });
  }
}
