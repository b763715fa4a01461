/*
 * Works through the pending tasks in a job's database, one at a time, and answers whether the job
 * completed, failed, paused or was cancelled. Each task goes to the runner, and its result is
 * recorded. An error leads to #recover, which fails the task, prepares another try or smaller
 * parts, or pauses the job. Stopping and cancelling both arrive through the abort signal and
 * differ only in its reason. The counters follow the database and are read from it anew where
 * tasks may have been split. Tasks left as running by an earlier run aren't fetched, so the caller
 * resets them first.
 */
import { setImmediate as yieldToOthers } from "node:timers/promises";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { sanitizeErrorText } from "../../../libs/sanitize-error-text.ts";
import { wait } from "../../../libs/wait.ts";
import { applyRecoveryAction, type PauseCallback, pauseJob } from "./apply-recovery-action.ts";
import { type AugmentationJob, AugmentationPauseReason } from "./augmentation-job.ts";
import type { AugmentationTask } from "./augmentation-job-db.ts";
import {
  type AugmentationJobContext,
  type AugmentationRunner,
  type AugmentationTaskResult,
  JobLoopOutcome,
  JobStopped,
  SECURE_STORAGE_LOCKED,
} from "./augmentation-runner.ts";
import { classifyTaskError, type TaskRecovery } from "./classify-task-error.ts";

export interface JobLoopCallbacks {
  /**
   * Skipped tasks are part of done, and finished preparations of none of the three. Called only
   * when done or failed has changed.
   */
  readonly onProgress?: (done: number, failed: number, total: number) => void;
  readonly onPause?: PauseCallback;
}

/** The payload of each can be as large as a batch of long documents. */
const TASK_BATCH_SIZE = 10;
/**
 * Counts errors with the same code in a row, across different tasks.
 */
const CIRCUIT_BREAKER_THRESHOLD = 5;
const CIRCUIT_BREAKER_PAUSE_MS = 60_000;
/**
 * Holds back the writes to the registry between tasks, but not the calls of onProgress.
 */
const PROGRESS_INTERVAL_MS = 2000;

/** Runs a job's tasks one after the other, from whatever state they are in, until all are done or the job has to wait. */
export function runJobExecutionLoop(
  context: AugmentationJobContext,
  runner: AugmentationRunner,
  job: AugmentationJob,
  callbacks: JobLoopCallbacks = {},
): Promise<JobLoopOutcome> {
  return new JobLoop(context, runner, job, callbacks).run();
}

/**
 * Serves a single run, so after a pause the count of like errors begins anew.
 */
class JobLoop {
  readonly #context: AugmentationJobContext;
  readonly #runner: AugmentationRunner;
  readonly #job: AugmentationJob;
  readonly #callbacks: JobLoopCallbacks;
  /** Those that are done count neither as done nor among all. */
  #preparations = 0;
  #done = 0;
  #failed = 0;
  #total = 0;
  /**
   * The done and failed figures last passed on. Starting from zeros, nothing is reported until the
   * first task counts.
   */
  #reported = "0/0";
  #lastProgressWriteAt = 0;
  #consecutiveErrors = 0;
  #lastErrorCode = "";

  constructor(
    context: AugmentationJobContext,
    runner: AugmentationRunner,
    job: AugmentationJob,
    callbacks: JobLoopCallbacks,
  ) {
    this.#context = context;
    this.#runner = runner;
    this.#job = job;
    this.#callbacks = callbacks;
  }

  async run(): Promise<JobLoopOutcome> {
    await this.#start();
    const isPaused = await this.#runTasks();
    // Comes before the pause, so that a job which is aborted while it is being paused ends by the
    // reason of the abort.
    if (this.#signal.aborted) return this.#endAborted();
    if (isPaused) return JobLoopOutcome.PAUSED;
    // The outcome rests on these figures, so they are taken from the database once more.
    this.#recount();
    await this.#writeProgress();
    // A job only fails when nothing at all succeeded: 3 failed and 0 done is a failure, 3 failed
    // and 1 done is not. A finished preparation is enough to count as success.
    const isFruitless = this.#failed > 0 && this.#done + this.#preparations === 0;
    return isFruitless ? JobLoopOutcome.FAILED : JobLoopOutcome.COMPLETED;
  }

  get #signal(): AbortSignal {
    return this.#context.abortController.signal;
  }

  async #start(): Promise<void> {
    this.#recount();
    this.#context.logger.info("Execution loop starting", {
      jobId: this.#job.jobId,
      totalTasks: this.#total,
      completedTasks: this.#done,
      failedTasks: this.#failed,
      remaining: this.#total - this.#done - this.#failed,
    });
    await this.#writeProgress();
  }

  /** Answers whether the job is now paused. */
  async #runTasks(): Promise<boolean> {
    while (!this.#signal.aborted) {
      // Asked anew after each batch, which is how tasks that were given back and the parts of
      // split ones get their turn.
      const tasks = this.#context.jobDb.getNextPendingTasks(TASK_BATCH_SIZE);
      if (tasks.length === 0) return false;
      for (const task of tasks) {
        if (this.#signal.aborted) return false;
        if (await this.#runTask(task)) return true;
        this.#reportProgress();
        if (Date.now() - this.#lastProgressWriteAt >= PROGRESS_INTERVAL_MS) await this.#writeProgress();
        // Tasks that finish without real waiting would otherwise follow each other without a gap,
        // and neither input and output nor an abort from outside would get through.
        await yieldToOthers();
      }
    }
    return false;
  }

  /**
   * Answers whether the job is now paused. An abort answers false, since the callers look at the
   * signal themselves.
   */
  async #runTask(task: AugmentationTask): Promise<boolean> {
    const { jobDb } = this.#context;
    // A task that was given back after its last try is still pending. Without this end it would be
    // fetched again and again.
    if (task.attempts >= task.maxAttempts) {
      jobDb.markTaskFailed(task.taskId, "max attempts exceeded");
      this.#failed += 1;
      return false;
    }
    jobDb.markTaskRunning(task.taskId);
    try {
      const result = await this.#runner.executeTask(this.#context, task);
      // Work that was done is never done again; anything else may come of the abort.
      if (this.#signal.aborted && result.status !== "completed") jobDb.returnTask(task.taskId);
      else this.#record(task, result);
      return false;
    } catch (error) {
      // Once the signal is aborted, an error is no longer held against the task or the service:
      // the task goes back to the queue.
      if (!this.#signal.aborted) return this.#recover(task, error);
      jobDb.returnTask(task.taskId);
      return false;
    }
  }

  #record({ taskId, sequence }: AugmentationTask, result: AugmentationTaskResult): void {
    const { jobDb } = this.#context;
    switch (result.status) {
      case "completed":
        jobDb.markTaskCompleted(taskId, result.resultJson);
        this.#countDone(sequence);
        // Only a completed task ends a row of errors. After a timeout, a skipped task and another
        // timeout, the count is 2.
        this.#consecutiveErrors = 0;
        this.#lastErrorCode = "";
        break;
      case "failed":
        jobDb.markTaskFailed(taskId, result.errorMessage);
        this.#failed += 1;
        break;
      case "skipped":
        jobDb.markTaskSkipped(taskId, result.reason);
        this.#countDone(sequence);
    }
  }

  #countDone(sequence: number): void {
    if (sequence >= 0) {
      this.#done += 1;
      return;
    }
    this.#preparations += 1;
    // A preparation was part of the total while it was pending. With 3 tasks of which one is a
    // preparation, finishing it leaves 0 of 2 done.
    this.#total -= 1;
  }

  async #recover(task: AugmentationTask, error: unknown): Promise<boolean> {
    const { jobDb, logger } = this.#context;
    const { jobId, augmentationType } = this.#job;
    const { onPause } = this.#callbacks;
    // While the job waits, it tells how far it came.
    await this.#writeProgress();
    if (hasErrorCode(error, SECURE_STORAGE_LOCKED)) {
      // Given back before the pause, so that the task is waiting in the queue when the job goes
      // on.
      jobDb.returnTask(task.taskId);
      logger.info("Job paused until the secure storage is open", { jobId });
      return pauseJob(this.#context, AugmentationPauseReason.SECURE_STORAGE_LOCKED, undefined, onPause);
    }
    const recovery = await classifyTaskError(error, augmentationType, task);
    if (!recovery) {
      // No remedy is known, so the task fails for good. Its message is cleaned before it is
      // stored.
      jobDb.markTaskFailed(task.taskId, sanitizeErrorText(messageOf(error)));
      this.#failed += 1;
      return false;
    }
    if (await applyRecoveryAction(this.#context, task, recovery, onPause)) return true;
    // Others may have taken the task's place.
    this.#recount();
    const { type } = recovery.action;
    // What is too large says nothing about the service.
    if (type === "skip" || type === "reduce_batch") return false;
    // The breaker comes first, so the fifth like error pauses the job at once instead of waiting
    // out a delay before it.
    return (await this.#breakCircuit(recovery)) || (await this.#backOff(recovery, task));
  }

  /** When task after task fails in the same way, the tasks are hardly the reason. */
  async #breakCircuit({ error: { code } }: TaskRecovery): Promise<boolean> {
    // A different code starts a new row: two timeouts and then a network error give 1, 2, 1.
    this.#consecutiveErrors = code === this.#lastErrorCode ? this.#consecutiveErrors + 1 : 1;
    this.#lastErrorCode = code;
    if (this.#consecutiveErrors < CIRCUIT_BREAKER_THRESHOLD) return false;
    this.#context.logger.warn("Circuit breaker triggered — pausing job", {
      jobId: this.#job.jobId,
      errorType: code,
      consecutiveFailures: this.#consecutiveErrors,
    });
    const resumeAfter = Date.now() + CIRCUIT_BREAKER_PAUSE_MS;
    const { WAIT_FOR_QUOTA } = AugmentationPauseReason;
    return pauseJob(this.#context, WAIT_FOR_QUOTA, resumeAfter, this.#callbacks.onPause);
  }

  // Without it, the attempts of a last task would be used up within a moment's outage.
  async #backOff({ action }: TaskRecovery, { attempts }: AugmentationTask): Promise<false> {
    if (action.type === "retry_with_backoff") {
      // attempts was read before this try, so a base of 1000 ms gives 1000, 2000 and 4000 for the
      // first three. An abort cuts the wait short. What it rejects with can be dropped, since the
      // signal is looked at before the next task.
      await wait(action.baseDelayMs * 2 ** attempts, this.#signal).catch(() => {});
    }
    return false;
  }

  #endAborted(): JobLoopOutcome {
    // Tasks that are still pending stay so, and a later run picks them up. After a cancellation
    // they are closed for good.
    if (this.#signal.reason instanceof JobStopped) return JobLoopOutcome.PAUSED;
    this.#context.jobDb.cancelAllPendingTasks();
    return JobLoopOutcome.CANCELLED;
  }

  #recount(): void {
    const { jobDb } = this.#context;
    const { completed, skipped, failed } = jobDb.getTaskCounts();
    // Their parts stand for them.
    const split = failed > 0 ? jobDb.countSplitTasks() : 0;
    this.#preparations = jobDb.countDonePreparations();
    this.#done = completed + skipped - this.#preparations;
    this.#failed = failed - split;
    // Of 5 tasks, say 3 completed, one of them a preparation, and 2 failed, one of them split:
    // that makes 2 done, 1 failed and 3 in total.
    this.#total = jobDb.getTotalTasks() - split - this.#preparations;
  }

  #reportProgress(): void {
    const counts = `${this.#done}/${this.#failed}`;
    // A change of the total alone, as after a preparation, isn't passed on until done or failed
    // changes too.
    if (counts === this.#reported) return;
    this.#reported = counts;
    this.#callbacks.onProgress?.(this.#done, this.#failed, this.#total);
  }

  /** The figures are for people to look at: an import that keeps the vault busy must not end the job. */
  async #writeProgress(): Promise<void> {
    const { registry, logger } = this.#context;
    const { jobId } = this.#job;
    // Set before the write, so that after a failed one the loop waits out the interval too,
    // instead of trying again after each task.
    this.#lastProgressWriteAt = Date.now();
    try {
      await registry.updateProgress(jobId, this.#done, this.#failed, this.#total);
    } catch (error) {
      logger.warn("Job progress could not be recorded", { jobId, error: messageOf(error) });
    }
  }
}
