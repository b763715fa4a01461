import { AugmentationEventType } from "../../../../../shared/channels/augmentation.ts";
import { withinTime } from "../../../core/workers/within-time.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { JobAnswer } from "../augmentation-channel-config.ts";
import {
  type AugmentationJob,
  AugmentationPauseReason,
  type AugmentationSourceType,
  isActiveStatus,
} from "../jobs/augmentation-job.ts";
import { JobStopped } from "../jobs/augmentation-runner.ts";
import { discoverInterruptedJobs } from "../jobs/discover-interrupted-jobs.ts";
import { deleteJobDb } from "../jobs/job-db-files.ts";
import { hasDatastore, JobCreator, type JobOrder } from "./job-creator.ts";
import { endJob, type JobEnvironment } from "./job-environment.ts";
import { JobStarter } from "./job-starter.ts";
import type { JobFollowUps } from "./run-job.ts";

/** Less than the end of the application leaves for it. */
export const DRAIN_TIMEOUT_MS = 20_000;
const RECONCILE_SCAN_LIMIT = 1000;
const ACTIVE_STATUSES = ["pending", "running", "paused", "pending_resume"] as const;

/** The jobs of one vault, from its opening until another one is opened. */
export class VaultJobs {
  readonly #environment: JobEnvironment;
  readonly #creator: JobCreator;
  readonly #starter: JobStarter;
  readonly #onEnded: JobFollowUps["onEnded"];

  constructor(environment: JobEnvironment, followUps: Pick<JobFollowUps, "onCompleted" | "onEnded">) {
    this.#environment = environment;
    this.#creator = new JobCreator(environment);
    this.#starter = new JobStarter(environment, this.#creator, followUps);
    this.#onEnded = followUps.onEnded;
  }

  /** Settles what an earlier process has left. To be awaited before anything else. */
  async runRecoveryScan(isAskedForAgain: (job: AugmentationJob) => boolean): Promise<void> {
    const { isFolderThere, registry, vaultId, vaultDataDir, logger, recovery } = this.#environment;
    if (!(await isFolderThere())) {
      logger.warn("Jobs wait until the vault's data folder is back", { vaultId, vaultDataDir });
      return registry.suspendJobs(vaultId);
    }
    const counts = await discoverInterruptedJobs(registry, vaultId, vaultDataDir, logger, recovery);
    logger.info("Recovery scan completed", {
      vaultId,
      discovered: counts.discovered,
      pendingResume: counts.markedPendingResume,
      failed: counts.markedFailed,
      cancelled: counts.markedCancelled,
    });
    await this.examinePendingJobs(isAskedForAgain);
  }

  /** Also for when the vault's folder is back, without which nobody could tell. */
  examinePendingJobs(isAskedForAgain: (job: AugmentationJob) => boolean): Promise<void> {
    return this.#creator.examinePendingJobs(isAskedForAgain);
  }

  /** Whether the job's list of work is complete. */
  isFilled(job: AugmentationJob): boolean {
    return this.#creator.isFilled(job);
  }

  startWaitingJobs(): void {
    this.#starter.startWaitingJobs();
  }

  createAndRunJob(order: JobOrder): Promise<string | null> {
    return this.#starter.createAndRunJob(order);
  }

  async handleCancelJob(jobId: string): Promise<JobAnswer> {
    const job = this.#environment.registry.getJob(jobId);
    if (!job) return { success: false, jobId };
    if (!isActiveStatus(job.status)) return { success: true, jobId };
    const cancelling = this.#cancel(jobId);
    if (job.status !== "running") return { success: await cancelling, jobId };
    // It may take a while until its current task is over.
    cancelling.catch((error) => this.#report("Job could not be cancelled", jobId, error));
    return { success: true, jobId };
  }

  /** The job goes on only when the user wants it to, also after a restart. */
  async handlePauseJob(jobId: string): Promise<JobAnswer> {
    const { active, registry, publish, announceChange, vaultId } = this.#environment;
    const reason = AugmentationPauseReason.USER_PAUSE;
    const success = await registry.pauseJob(jobId, reason);
    if (success) {
      active.abort(jobId, new JobStopped());
      const augmentationType = registry.getJob(jobId)?.augmentationType;
      publish(AugmentationEventType.JOB_PAUSED, { jobId, augmentationType, reason });
      announceChange(vaultId);
    }
    return { success, jobId };
  }

  handleResumeJob(jobId: string): JobAnswer {
    const status = this.#environment.registry.getJob(jobId)?.status;
    const success = status === "paused" || status === "pending_resume";
    if (success) {
      this.#starter
        .handleManualResume(jobId)
        .catch((error) => this.#report("Manual resume failed", jobId, error));
    }
    return { success, jobId };
  }

  cancelJobsForDatastore(datastoreGuid: string, excludeSourceType?: AugmentationSourceType): Promise<number> {
    const { registry, vaultId } = this.#environment;
    const jobs = registry.listJobs(vaultId, { datastoreGuid, statuses: ACTIVE_STATUSES });
    const doomed = jobs.filter(({ sourceType }) => sourceType !== excludeSourceType);
    return this.#reapJobs(doomed, { datastoreGuid });
  }

  reapJobsForMissingDatastores(liveGuids: ReadonlySet<string>): Promise<number> {
    const { registry, vaultId, logger } = this.#environment;
    const limit = RECONCILE_SCAN_LIMIT;
    const jobs = registry.listJobs(vaultId, { statuses: ACTIVE_STATUSES, limit });
    if (jobs.length === limit) {
      const message = "Augmentation reconcile scan hit its job limit; some strays may wait for the next pass";
      logger.warn(message, { vaultId, limit });
    }
    const strays = jobs.filter((job) => hasDatastore(job) && !liveGuids.has(job.datastoreGuid));
    const strayDatastoreGuids = [...new Set(strays.map(({ datastoreGuid }) => datastoreGuid))];
    return this.#reapJobs(strays, { strayDatastoreGuids });
  }

  async #reapJobs(jobs: readonly AugmentationJob[], context: object): Promise<number> {
    if (jobs.length === 0) return 0;
    const { active, logger } = this.#environment;
    const jobIds = jobs.map(({ jobId }) => jobId);
    const drained = jobIds.filter((jobId) => active.has(jobId)).length;
    const cancelling = Promise.all(jobIds.map((jobId) => this.#cancel(jobId)));
    try {
      await withinTime(DRAIN_TIMEOUT_MS, "They are still at work", cancelling);
    } catch (error) {
      const details = { ...context, jobIds, error: messageOf(error) };
      logger.warn("Timed out draining augmentation jobs during reap", details);
    }
    const cancelled = jobs.length;
    const counts = { cancelled, drained, reaped: cancelled - drained };
    logger.info("Cancelled augmentation jobs", { ...context, ...counts });
    return cancelled;
  }

  /** Answers whether the job is cancelled, once nobody is at work on it any more. */
  async #cancel(jobId: string): Promise<boolean> {
    const { active, registry, vaultDataDir, logger, publish, announceChange, vaultId } = this.#environment;
    active.abort(jobId);
    await active.whenEnded(jobId);
    if (await endJob(registry, jobId, "cancelled")) {
      const job = registry.getJob(jobId)!;
      publish(AugmentationEventType.JOB_CANCELLED, { jobId, augmentationType: job.augmentationType });
      announceChange(vaultId);
      await deleteJobDb(vaultDataDir, job.jobDbPath, logger);
      this.#onEnded(job);
    }
    return registry.getJob(jobId)?.status === "cancelled";
  }

  #report(message: string, jobId: string, error: unknown): void {
    this.#environment.logger.error(message, { jobId, error: messageOf(error) });
  }
}
