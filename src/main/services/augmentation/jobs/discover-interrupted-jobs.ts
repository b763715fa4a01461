/*
 * Settles, one after another, the jobs that an earlier run of the application left unfinished.
 * Each job has to pass three checks in turn: it hasn't been interrupted too often, its task
 * database can be opened, and its actor may have it resumed. It ends up waiting to be resumed,
 * failed or cancelled, and in the last two cases its task database is deleted. A sweep for
 * leftover task databases follows once all jobs are settled.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { type AugmentationJob, RECOVERY_LIMIT } from "./augmentation-job.ts";
import type { AugmentationJobDb } from "./augmentation-job-db.ts";
import type { AugmentationJobRegistry } from "./augmentation-job-registry.ts";
import { checkActorResume, parseContextSnapshot, type RecoveryOptions } from "./context-snapshot.ts";
import { deleteJobDb, deleteLeftoverJobDbs, type JobDbOpening, openJobDb } from "./job-db-files.ts";

/**
 * The three marks may add up to less than `discovered`: a job that was already waiting, or whose
 * status couldn't be changed, is only counted there.
 */
export interface RecoveryCounts {
  /** Jobs that were looked at. */
  readonly discovered: number;
  readonly markedPendingResume: number;
  readonly markedFailed: number;
  readonly markedCancelled: number;
}

/**
 * The names are keys of the counts, so a verdict directly picks the number to raise.
 */
type Verdict = "markedPendingResume" | "markedFailed" | "markedCancelled" | undefined;

/**
 * Decides what becomes of the jobs that the end of the process has interrupted. To be awaited before any job of the
 * vault starts: until then, nobody runs what is marked as running. Whoever calls it has seen to it that the vault's folder is
 * there, or all jobs would seem lost.
 */
export async function discoverInterruptedJobs(
  registry: AugmentationJobRegistry,
  vaultId: string,
  vaultDataDir: string,
  logger: NamedLogger,
  options: RecoveryOptions = {},
): Promise<RecoveryCounts> {
  const counts = { discovered: 0, markedPendingResume: 0, markedFailed: 0, markedCancelled: 0 };
  const recovery = new JobRecovery(registry, vaultDataDir, logger, options);
  for (const job of registry.findInterruptedJobs(vaultId)) {
    counts.discovered += 1;
    const verdict = await recovery.settle(job);
    if (verdict) counts[verdict] += 1;
  }
  // Also catches files of jobs that ended in an earlier run but whose deletion was cut off, which
  // the loop above doesn't see.
  await deleteLeftoverJobDbs(registry, vaultDataDir, logger);
  return counts;
}

class JobRecovery {
  readonly #registry: AugmentationJobRegistry;
  readonly #vaultDataDir: string;
  readonly #logger: NamedLogger;
  readonly #options: RecoveryOptions;

  constructor(
    registry: AugmentationJobRegistry,
    vaultDataDir: string,
    logger: NamedLogger,
    options: RecoveryOptions,
  ) {
    this.#registry = registry;
    this.#vaultDataDir = vaultDataDir;
    this.#logger = logger;
    this.#options = options;
  }

  async settle(job: AugmentationJob): Promise<Verdict> {
    const { jobId, recoveryCount } = job;
    // Only a job at work can have brought the process down.
    const wasAtWork = job.status === "running";
    // The count is compared before it is raised: with a limit of 5, a job goes on after five
    // interruptions and fails at the sixth.
    if (wasAtWork && recoveryCount >= RECOVERY_LIMIT) {
      this.#logger.warn("Job exceeded max recovery attempts", { jobId, recoveryCount });
      return this.#fail(job, `exceeded maximum recovery attempts (${RECOVERY_LIMIT})`);
    }
    const opening = await this.#open(job);
    if (opening.error !== undefined) {
      this.#logger.warn("Job DB invalid during recovery", { jobId, error: opening.error });
      return this.#fail(job, `job state lost: ${opening.error}`);
    }
    const mayGoOn = this.#mayGoOn(job, opening.jobDb);
    // Closed before the job is failed or cancelled, since both delete the file, and Windows
    // doesn't delete one that is open.
    opening.jobDb.close();
    if (!mayGoOn) return this.#cancel(job);
    // Already waiting from an earlier start. This comes after the checks, so that such a job is
    // still failed if its tasks are lost, or cancelled if the options no longer allow it.
    if (job.status === "pending_resume") return undefined;
    // Raised before the status changes. If the process ends in between, the job is still "running"
    // and the interruption is counted twice rather than not at all.
    if (wasAtWork && !(await this.#registry.incrementRecoveryCount(jobId))) {
      return this.#fail(job, "failed to increment recovery count");
    }
    return this.#resumeLater(job);
  }

  /**
   * Brings both kinds of failure, a returned error and a thrown one, into the same form, so that
   * one bad file doesn't stop the recovery of the other jobs.
   */
  async #open({ jobId, jobDbPath, augmentationType }: AugmentationJob): Promise<JobDbOpening> {
    try {
      return await openJobDb(this.#vaultDataDir, jobDbPath, jobId, augmentationType);
    } catch (error) {
      return { error: messageOf(error) };
    }
  }

  /**
   * Not a mere question: on a refused actor it also cancels the open tasks, and therefore needs
   * the database open. With an unreadable snapshot it leaves the tasks as they are.
   */
  #mayGoOn(job: AugmentationJob, jobDb: AugmentationJobDb): boolean {
    const { jobId, augmentationType } = job;
    const parsed = parseContextSnapshot(job.contextSnapshot);
    if (!parsed.ok) {
      this.#logger.warn("Job context snapshot invalid", { jobId, error: parsed.error });
      return false;
    }
    const reason = checkActorResume(job, parsed.snapshot, this.#options);
    if (reason === undefined) return true;
    const { actorType } = parsed.snapshot;
    const cancelledTasks = jobDb.cancelAllUnfinishedTasks();
    const details = { jobId, actorType, augmentationType, reason, cancelledTasks };
    this.#logger.info("Job cancelled during recovery", details);
    return false;
  }

  /**
   * Hands over the status the job was read with. If the change is refused, the job stays as it is
   * and gets no verdict.
   */
  async #resumeLater({ jobId, status }: AugmentationJob): Promise<Verdict> {
    if (await this.#registry.transitionStatus(jobId, status, "pending_resume")) {
      this.#logger.info("Job marked pending_resume", { jobId });
      return "markedPendingResume";
    }
    this.#logger.warn("Job status transition failed during recovery", { jobId, currentStatus: status });
    return undefined;
  }

  /**
   * Records the end first and deletes the file after it. If the process ends in between, only a
   * leftover file remains for a later sweep. The other way round, the next start would find the
   * tasks gone and report them as lost, hiding the real reason.
   */
  async #fail(job: AugmentationJob, error: string): Promise<Verdict> {
    await this.#registry.failJob(job.jobId, error);
    await deleteJobDb(this.#vaultDataDir, job.jobDbPath, this.#logger);
    return "markedFailed";
  }

  /**
   * Keeps the same order as `#fail`; with the file deleted first, a cut-off cancellation would
   * turn into a failure at the next start.
   */
  async #cancel(job: AugmentationJob): Promise<Verdict> {
    await this.#registry.transitionStatus(job.jobId, job.status, "cancelled");
    await deleteJobDb(this.#vaultDataDir, job.jobDbPath, this.#logger);
    return "markedCancelled";
  }
}
