/*
 * Carries one job through a single run: its task database is opened, the record moves to running,
 * the tasks are worked off and the outcome is written. Each stage can end the run early. The task
 * database is kept when the job pauses or doesn't get to start, and deleted when it has ended or
 * its database can't be opened. Whatever came before, the last steps are to release the job from
 * the active ones, announce the change and call the follow-up, in this order.
 */
import { AugmentationEventType } from "../../../../../shared/channels/augmentation.ts";
import { NULL_EXECUTION_CONTEXT } from "../../../database/context/null-execution-context.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { PauseCallback } from "../jobs/apply-recovery-action.ts";
import type { AugmentationJob } from "../jobs/augmentation-job.ts";
import type { AugmentationJobDb } from "../jobs/augmentation-job-db.ts";
import { JobLoopOutcome, JobStopped } from "../jobs/augmentation-runner.ts";
import { deleteJobDb, openJobDb } from "../jobs/job-db-files.ts";
import { runJobExecutionLoop } from "../jobs/run-job-execution-loop.ts";
import { endJob, type JobEnvironment } from "./job-environment.ts";

export interface RunJobOptions {
  readonly job: AugmentationJob;
  readonly from: "pending" | "pending_resume";
  /** Begins the error of a job whose task database can't be opened. */
  readonly openFailure: string;
  /** Whether events tell of each step. */
  readonly publishEvents: boolean;
}

export interface JobFollowUps {
  readonly onPause: (job: AugmentationJob, ...pause: Parameters<PauseCallback>) => void;
  /** Before anybody hears that the job is complete. */
  readonly onCompleted: (job: AugmentationJob) => Promise<void>;
  /** Whenever this process is done with the job, also when it goes on later. */
  readonly onEnded: (job: AugmentationJob) => void;
}

interface JobEnd {
  readonly outcome: JobLoopOutcome;
  readonly error?: string;
}

/** Takes a job from its start to wherever it comes. Never fails. The job counts as running from the call on. */
export function runJob(
  environment: JobEnvironment,
  followUps: JobFollowUps,
  options: RunJobOptions,
): Promise<void> {
  return new JobRun(environment, followUps, options).run();
}

class JobRun {
  readonly #environment: JobEnvironment;
  readonly #followUps: JobFollowUps;
  readonly #options: RunJobOptions;
  readonly #job: AugmentationJob;
  readonly #abortController: AbortController;
  readonly #resolveCompletion: () => void;

  constructor(environment: JobEnvironment, followUps: JobFollowUps, options: RunJobOptions) {
    this.#environment = environment;
    this.#followUps = followUps;
    this.#options = options;
    this.#job = options.job;
    // Registering here, ahead of any await, is what lets JobStarter count the job as soon as
    // runJob returns.
    const { abortController, resolveCompletion } = environment.active.begin(options.job, "run");
    this.#abortController = abortController;
    this.#resolveCompletion = resolveCompletion;
  }

  async run(): Promise<void> {
    const { announceChange, logger, vaultId } = this.#environment;
    const { jobId } = this.#job;
    try {
      const jobDb = await this.#open();
      if (jobDb) await this.#runOpened(jobDb);
    } catch (error) {
      // Its record says that it runs: the vault's next opening takes it for interrupted, and has it go on.
      logger.error("Job execution failed", { jobId, error: messageOf(error) });
    } finally {
      // The job must be released before onEnded, which promotes waiting jobs by counting the
      // running ones and would otherwise find this slot still taken.
      this.#resolveCompletion();
      announceChange(vaultId);
      this.#followUps.onEnded(this.#job);
    }
  }

  async #open(): Promise<AugmentationJobDb | undefined> {
    const { isFolderThere, logger, registry, vaultDataDir } = this.#environment;
    const { jobId, jobDbPath, augmentationType } = this.#job;
    if (!(await isFolderThere())) {
      logger.warn("Job waits until the vault's data folder is back", { jobId });
      // A missing folder is no failure. Even a job that came from pending is now on the resume
      // path, and its task list is left alone.
      await registry.transitionStatus(jobId, this.#options.from, "pending_resume");
      return undefined;
    }
    const opening = await openJobDb(vaultDataDir, jobDbPath, jobId, augmentationType);
    if (opening.error === undefined) return opening.jobDb;
    await registry.failJob(jobId, `${this.#options.openFailure}: ${opening.error}`);
    await this.#deleteTasks();
    return undefined;
  }

  async #runOpened(jobDb: AugmentationJobDb): Promise<void> {
    try {
      if (!(await this.#begin(jobDb))) return;
      const end = await this.#work(jobDb);
      await this.#conclude(end);
      // A paused job needs its remaining tasks, so only the close in the finally block follows.
      if (end.outcome === JobLoopOutcome.PAUSED) return;
    } finally {
      jobDb.close();
    }
    // Deleting has to wait for the close above. An error in #conclude skips this step and leaves
    // the file.
    await this.#deleteTasks();
  }

  async #begin(jobDb: AugmentationJobDb): Promise<boolean> {
    const { registry, announceChange, logger, publish, vaultId } = this.#environment;
    const { jobId, augmentationType } = this.#job;
    const { from } = this.#options;
    // The job may have been aborted while its database was being opened. The record then keeps its
    // status, and the tasks stay.
    if (this.#abortController.signal.aborted) return false;
    // Tasks still marked as running are left over from a run that broke off, as none of this run
    // has begun yet.
    if (from === "pending_resume") jobDb.resetRunningTasks();
    // Moving on only from the expected status keeps a job from running that was ended while its
    // database was being opened.
    if (!(await registry.transitionStatus(jobId, from, "running"))) {
      logger.warn("Failed to transition job to running", { jobId, from });
      return false;
    }
    // Published directly and not through #tell, since resumed runs come with publishEvents off.
    if (from === "pending_resume") publish(AugmentationEventType.JOB_RESUMED, { jobId, augmentationType });
    announceChange(vaultId);
    return true;
  }

  async #work(jobDb: AugmentationJobDb): Promise<JobEnd> {
    const { registry, runners, logger, getExecutionContext } = this.#environment;
    const { jobId, augmentationType } = this.#job;
    const abortController = this.#abortController;
    // JobStarter looks for the runner before each kind of start, and the assertion rests on that.
    const runner = runners.get(augmentationType)!;
    try {
      const executionContext = getExecutionContext() ?? NULL_EXECUTION_CONTEXT;
      const context = { jobId, executionContext, jobDb, registry, abortController, logger };
      const outcome = await runJobExecutionLoop(context, runner, this.#job, {
        // Failed tasks count as processed: 7 done and 2 failed of 10 give processed 9.
        onProgress: (done, failed, total) =>
          this.#tell(AugmentationEventType.JOB_PROGRESS, {
            actionId: augmentationType,
            processed: done + failed,
            total,
          }),
        onPause: (reason, resumeAfter) => {
          this.#tell(AugmentationEventType.JOB_PAUSED, { augmentationType, reason, resumeAfter });
          this.#followUps.onPause(this.#job, reason, resumeAfter);
        },
      });
      // Runs for every outcome that the loop returns, a pause included, but not when the loop
      // throws. Unless the job is being stopped, an error in here turns even a completed loop into
      // a failure.
      await runner.finalize(context, outcome);
      return { outcome };
    } catch (error) {
      // A stop may surface as an error from the work it cuts off. Taking it as a pause keeps
      // record and tasks for a later run, where a failure would end the job.
      if (abortController.signal.reason instanceof JobStopped) return { outcome: JobLoopOutcome.PAUSED };
      logger.error("Job execution error", { jobId, error: messageOf(error) });
      return { outcome: JobLoopOutcome.FAILED, error: messageOf(error) };
    }
  }

  /**
   * The default text serves a loop that reports failure without throwing, as only the catch in
   * #work sets an error.
   */
  async #conclude({ outcome, error = "all tasks exhausted" }: JobEnd): Promise<void> {
    const { lifetime, registry } = this.#environment;
    const { jobId, augmentationType, createdAt } = this.#job;
    switch (outcome) {
      case JobLoopOutcome.COMPLETED:
        // False means that the job was ended elsewhere in the meantime. Then there is neither
        // follow-up nor event, though #runOpened still deletes the tasks. The other endings below
        // follow the same pattern.
        if (!(await endJob(registry, jobId, "completed"))) return;
        await this.#followUps.onCompleted(this.#job);
        // The duration runs from the job's creation and so includes time spent waiting or paused:
        // created at 1000 and completed at 61000 gives 60000.
        this.#tell(AugmentationEventType.JOB_COMPLETED, {
          created: 0,
          updated: 0,
          skipped: 0,
          failed: 0,
          durationMs: Date.now() - createdAt,
        });
        break;
      case JobLoopOutcome.FAILED:
        if (!(await registry.failJob(jobId, error))) return;
        this.#tell(AugmentationEventType.JOB_FAILED, { error, processedBeforeFailure: 0 });
        break;
      case JobLoopOutcome.CANCELLED:
        if (!(await endJob(registry, jobId, "cancelled"))) return;
        this.#tell(AugmentationEventType.JOB_CANCELLED, { augmentationType });
        break;
      // While the vault stays open, nothing is written here for a pause.
      case JobLoopOutcome.PAUSED:
        // The vault may have been left just when the job began.
        if (lifetime.aborted) await registry.transitionStatus(jobId, "running", "pending_resume");
    }
  }

  #tell(eventName: string, payload: object): void {
    const { jobId } = this.#job;
    if (this.#options.publishEvents) this.#environment.publish(eventName, { jobId, ...payload });
  }

  async #deleteTasks(): Promise<void> {
    const { vaultDataDir, logger } = this.#environment;
    await deleteJobDb(vaultDataDir, this.#job.jobDbPath, logger);
  }
}
