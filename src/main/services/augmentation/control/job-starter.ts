/*
 * Schedules a vault's augmentation jobs: a new order starts at once if a slot is free, and
 * otherwise stays pending in the registry. The end of a run calls back into promotion, so a freed
 * slot passes to the next waiting job without polling. Paused jobs take another path, by a timer
 * or the wait for secure storage to handleManualResume, which rereads the registry before it acts.
 * The number of running jobs comes from the shared active jobs, while the resume timers belong to
 * this object and are cleared when the vault is left.
 */
import { messageOf } from "../../../libs/message-of.ts";
import { LONGEST_TIMER_MS } from "../../../libs/wait.ts";
import type { PauseCallback } from "../jobs/apply-recovery-action.ts";
import {
  type AugmentationJob,
  AugmentationPauseReason,
  type AugmentationType,
} from "../jobs/augmentation-job.ts";
import { findResumableJobs, waitForSecureStorage } from "../jobs/find-resumable-jobs.ts";
import type { JobCreator, JobOrder } from "./job-creator.ts";
import type { JobEnvironment } from "./job-environment.ts";
import { type JobFollowUps, type RunJobOptions, runJob } from "./run-job.ts";

/** So many jobs of one type run at once in a vault. The others wait in the order of their creation. */
const MAX_RUNNING_JOBS = 2;

/** Decides when the jobs of a vault start, and when they go on after a pause. */
export class JobStarter {
  readonly #environment: JobEnvironment;
  readonly #creator: JobCreator;
  readonly #followUps: JobFollowUps;
  /**
   * Holds at most one timer per job id. An entry goes when its timer fires or the vault is left.
   */
  readonly #resumeTimers = new Map<string, NodeJS.Timeout>();

  constructor(
    environment: JobEnvironment,
    creator: JobCreator,
    { onCompleted, onEnded }: Pick<JobFollowUps, "onCompleted" | "onEnded">,
  ) {
    this.#environment = environment;
    this.#creator = creator;
    this.#followUps = {
      onCompleted,
      onPause: (job, ...pause) => this.#resumeAfterPause(job, ...pause),
      onEnded: (job) => {
        // The run has released its job before this is called, so #mayStart already sees the free
        // slot.
        this.promotePendingJobs(job.augmentationType);
        onEnded(job);
      },
    };
    environment.lifetime.addEventListener("abort", () => this.#clearResumeTimers(), { once: true });
  }

  /** Has all jobs go on that wait for nobody. */
  startWaitingJobs(): void {
    this.#scheduleDeferredResume();
    for (const type of this.#environment.runners.keys()) this.promotePendingJobs(type);
  }

  /** Null when the job has ended before it could start. */
  async createAndRunJob(order: JobOrder): Promise<string | null> {
    const { active, runners, logger, vaultId } = this.#environment;
    const { augmentationType } = order;
    const runner = runners.get(augmentationType);
    if (!runner) {
      logger.warn("No runner registered for augmentation type", { augmentationType });
      return null;
    }
    const job = await this.#creator.create(order, runner);
    if (!job) return null;
    const { jobId } = job;
    // It may have been promoted the moment its queue was full.
    if (active.has(jobId)) return jobId;
    if (this.#mayStart(augmentationType)) {
      this.#run({ job, from: "pending", openFailure: "failed to open job DB", publishEvents: true });
    } else {
      const runningCount = active.countRunning(augmentationType, vaultId);
      const details = { augmentationType, runningCount };
      logger.info("Concurrency limit reached — job will queue as pending", details);
    }
    // The id is returned also for a job that only waits. Null stands for a missing runner or a job
    // that ended during its listing.
    return jobId;
  }

  /** Starts the oldest first, as many as may run. */
  promotePendingJobs(augmentationType: AugmentationType): void {
    const { active, registry, vaultId, logger, runners } = this.#environment;
    if (!runners.has(augmentationType) || !this.#mayStart(augmentationType)) return;
    for (const job of registry.findPendingJobs(augmentationType, vaultId)) {
      const { jobId } = job;
      // A job without a complete list is passed over and doesn't hold up those behind it.
      if (active.has(jobId) || !this.#creator.isFilled(job)) continue;
      logger.info("Promoting pending job", { jobId, augmentationType });
      this.#run({ job, from: "pending", openFailure: "promotion failed", publishEvents: false });
      // With none running and three filled jobs waiting, two start and the third stays. This
      // relies on #run registering a job synchronously, so that each check counts those just
      // started.
      if (!this.#mayStart(augmentationType)) return;
    }
  }

  /** Has a job go on that was paused or interrupted. Does nothing with others. */
  async handleManualResume(jobId: string): Promise<void> {
    // A pause is reported while its run is still active, so a timer of 0 ms can lead here before
    // that run has closed its database. The wait keeps two runs off the same file.
    const { active, lifetime, registry, logger } = this.#environment;
    // A run that was stopped may still be writing.
    await active.whenEnded(jobId);
    if (lifetime.aborted) {
      logger.info("Skipping manual job resume during shutdown", { jobId });
      return;
    }
    // The result is ignored, because a job already at pending_resume needs no change. The record
    // read next decides, and active is checked again since another call may have started the job
    // during the awaits.
    await registry.transitionStatus(jobId, "paused", "pending_resume");
    const job = registry.getJob(jobId);
    if (job?.status === "pending_resume" && !active.has(jobId)) await this.#resume(job);
  }

  async #resume(job: AugmentationJob): Promise<void> {
    const { isSwitchInProgress, registry, runners, logger, vaultId } = this.#environment;
    const { jobId, augmentationType: type } = job;
    if (!runners.has(type)) {
      logger.warn("No runner for resumed job", { jobId, type });
      await registry.failJob(jobId, "no runner registered");
      return;
    }
    // It goes on when the switch is done.
    if (type === "embedding" && isSwitchInProgress(vaultId)) return;
    this.#run({ job, from: "pending_resume", openFailure: "resume failed", publishEvents: false });
  }

  #scheduleDeferredResume(): void {
    const { registry, vaultId, logger, recovery } = this.#environment;
    const resumable = findResumableJobs(registry, vaultId, recovery);
    for (const { job, delayMs } of resumable) this.#resumeLater(job.jobId, delayMs);
    logger.info("Deferred resume scheduled", { jobCount: resumable.length });
  }

  /**
   * Only the two reasons below lead to an automatic resume, the quota one only with a time given.
   * Otherwise the job rests until handleManualResume is called for it.
   */
  #resumeAfterPause({ jobId }: AugmentationJob, ...[reason, resumeAfter]: Parameters<PauseCallback>): void {
    const { isEncryptionAvailable, lifetime } = this.#environment;
    if (reason === AugmentationPauseReason.SECURE_STORAGE_LOCKED) {
      waitForSecureStorage({ isEncryptionAvailable }, lifetime).then(
        () => this.#resumeLater(jobId, 0),
        // The vault was left before. The job goes on when it is next opened.
        () => {},
      );
    } else if (reason === AugmentationPauseReason.WAIT_FOR_QUOTA && resumeAfter !== undefined) {
      // A time five minutes ahead gives 300000 ms, and one already past gives 0.
      this.#resumeLater(jobId, Math.max(0, resumeAfter - Date.now()));
    }
  }

  #resumeLater(jobId: string, delayMs: number): void {
    const { lifetime, logger } = this.#environment;
    // The wait for secure storage or a late pause can end after the timers were cleared, and a
    // timer set then would outlive the vault.
    if (lifetime.aborted) return;
    // A newer delay replaces the older one. For a job without a timer this does nothing.
    clearTimeout(this.#resumeTimers.get(jobId));
    const resume = () => {
      this.#resumeTimers.delete(jobId);
      this.handleManualResume(jobId).catch((error) =>
        logger.error("Deferred resume failed", { jobId, error: messageOf(error) }),
      );
    };
    // Node.js fires after 1 ms when a delay exceeds 2147483647 ms, hence the cap. A wait longer
    // than the cap ends early, at the cap.
    this.#resumeTimers.set(jobId, setTimeout(resume, Math.min(delayMs, LONGEST_TIMER_MS)));
  }

  #clearResumeTimers(): void {
    for (const timer of this.#resumeTimers.values()) clearTimeout(timer);
    this.#resumeTimers.clear();
  }

  #mayStart(augmentationType: AugmentationType): boolean {
    const { active, isSwitchInProgress, lifetime, vaultId } = this.#environment;
    // Leaving the vault or switching the embedding model closes the gate whatever the count.
    // Otherwise one running job still gives true, and two give false.
    if (lifetime.aborted || (augmentationType === "embedding" && isSwitchInProgress(vaultId))) return false;
    return active.countRunning(augmentationType, vaultId) < MAX_RUNNING_JOBS;
  }

  #run(options: RunJobOptions): void {
    void runJob(this.#environment, this.#followUps, options);
  }
}
