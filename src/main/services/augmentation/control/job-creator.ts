/*
 * Turns an order for augmentation into a registry record plus a task database of the job's own,
 * which the type's runner fills. An order first meets the active job that the registry may hold
 * for the same type and datastore, and takes it over if its listing was cut short. The set of
 * filled job ids lives in memory only, so after a restart examinePendingJobs has to rebuild it
 * from the task databases before isFilled can tell waiting jobs apart. Stop, cancellation and
 * failure during the listing part ways in one place, which decides whether record and file
 * survive.
 */
import { AugmentationEventType } from "../../../../../shared/channels/augmentation.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import { NULL_EXECUTION_CONTEXT } from "../../../database/context/null-execution-context.ts";
import { missingFolder } from "../../../filesystem/guards/require-folder.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AugmentationJob, AugmentationType } from "../jobs/augmentation-job.ts";
import type { AugmentationJobDb } from "../jobs/augmentation-job-db.ts";
import type { JobCreation } from "../jobs/augmentation-job-registry.ts";
import { type AugmentationRunner, JobStopped } from "../jobs/augmentation-runner.ts";
import { createJobDb, deleteJobDb, openJobDb } from "../jobs/job-db-files.ts";
import type { JobSourceConfig } from "../operations/augmentation-operation.ts";
import { endJob, type JobEnvironment } from "./job-environment.ts";

export interface JobOrder {
  readonly augmentationType: AugmentationType;
  readonly sourceConfig: JobSourceConfig;
  readonly contextSnapshot: string;
  readonly configJson?: string;
}

const MANUAL_KEY = "manual-";

/** Records jobs and lists their work. Until the list is complete, a job must not start. */
export class JobCreator {
  readonly #environment: JobEnvironment;
  /**
   * Only pending jobs need an entry. It is added after the mark in the job's own database is
   * written, and stays when the job ends.
   */
  readonly #filled = new Set<string>();

  constructor(environment: JobEnvironment) {
    this.#environment = environment;
  }

  /** Whether the job's list of work is complete. */
  isFilled({ jobId, status }: AugmentationJob): boolean {
    return status !== "pending" || this.#filled.has(jobId);
  }

  /**
   * Finds out which of the waiting jobs an earlier process had come to fill. Of the others, those for which nobody will
   * ask again are given up.
   */
  async examinePendingJobs(isAskedForAgain: (job: AugmentationJob) => boolean): Promise<void> {
    const { active, registry, vaultId, vaultDataDir, logger } = this.#environment;
    for (const job of registry.findActiveJobs(vaultId)) {
      const { jobId, jobDbPath, status } = job;
      // An active job is being listed or run by this very process, so its database must not be
      // opened or deleted from this loop.
      if (status !== "pending" || active.has(jobId)) continue;
      // A job with an incomplete list that will be asked for again stays pending, so that the next
      // order can take it over in #record.
      if (await this.#hasCompleteList(job)) this.#filled.add(jobId);
      else if (!isAskedForAgain(job)) {
        await registry.failJob(jobId, "The application ended before the job's work was listed");
        await deleteJobDb(vaultDataDir, jobDbPath, logger);
      }
    }
  }

  /** Nothing when the job has ended already. Fails where the datastore has another active job of the type. */
  async create(order: JobOrder, runner: AugmentationRunner): Promise<AugmentationJob | undefined> {
    const { logger, publish, announceChange, vaultId } = this.#environment;
    const job = await this.#record(order);
    const { jobId, augmentationType, actorId, datastoreGuid } = job;
    logger.info("Augmentation job created", { jobId, augmentationType, datastoreGuid });
    const details = { jobId, augmentationType, actorId, datastoreGuid, vaultId };
    publish(AugmentationEventType.JOB_CREATED, details);
    announceChange(vaultId);
    return (await this.#fill(job, runner, order.sourceConfig)) ? job : undefined;
  }

  async #hasCompleteList({ jobId, jobDbPath, augmentationType }: AugmentationJob): Promise<boolean> {
    const opening = await openJobDb(this.#environment.vaultDataDir, jobDbPath, jobId, augmentationType);
    // A database that can't be opened counts as incomplete.
    if (opening.error !== undefined) return false;
    const isComplete = opening.jobDb.isQueueFilled();
    opening.jobDb.close();
    return isComplete;
  }

  async #record(order: JobOrder): Promise<AugmentationJob> {
    const { registry, vaultId, vaultDataDir, logger } = this.#environment;
    const creation = describeJob(order, vaultId);
    const earlier = registry.findActiveJob(creation.augmentationType, creation.datastoreGuid);
    if (!earlier || !this.#isHalfFilled(earlier, creation)) {
      return registry.createJob(creation, order.contextSnapshot);
    }
    // The partial list is dropped, as #fill lists everything from the beginning under the same job
    // id.
    await deleteJobDb(vaultDataDir, earlier.jobDbPath, logger);
    if (await registry.incrementRecoveryCount(earlier.jobId)) return earlier;
    // It may be what brings the process down.
    await registry.failJob(earlier.jobId, "The application ended too often while the job's work was listed");
    throw new Error(`The work of job ${earlier.jobId} can't be listed`);
  }

  /** The process has ended while it listed the work of the very same job. */
  #isHalfFilled(earlier: AugmentationJob, { sourceId }: JobCreation): boolean {
    // Without the check on active, a second order could delete the database that a #fill still
    // under way is writing to.
    const isBeingFilled = this.#environment.active.has(earlier.jobId);
    return earlier.sourceId === sourceId && !this.isFilled(earlier) && !isBeingFilled;
  }

  async #fill(
    job: AugmentationJob,
    runner: AugmentationRunner,
    sourceConfig: JobSourceConfig,
  ): Promise<boolean> {
    const { active, isFolderThere, registry, vaultDataDir, logger } = this.#environment;
    const { jobId, augmentationType } = job;
    // Registering comes before the first await, so from here on #isHalfFilled and the promotion of
    // jobs see this one as occupied.
    const { abortController, resolveCompletion } = active.begin(job, "fill");
    let jobDb: AugmentationJobDb | undefined;
    try {
      if (!(await isFolderThere())) throw missingFolder(vaultDataDir);
      jobDb = createJobDb(vaultDataDir, jobId, augmentationType);
      const executionContext = NULL_EXECUTION_CONTEXT;
      const context = { jobId, executionContext, jobDb, registry, abortController, logger };
      await runner.populateTaskQueue(context, sourceConfig);
      // The runner may return normally after an abort. Without this line a cancelled or stopped
      // job would be marked as filled and could start.
      abortController.signal.throwIfAborted();
      // The mark in the database outlasts the process, while the set answers isFilled now. No
      // await lies between here and resolveCompletion, so nobody finds the job filled but still
      // active.
      jobDb.markQueueFilled();
      this.#filled.add(jobId);
      return true;
    } catch (error) {
      // Before its file goes.
      jobDb?.close();
      await this.#giveUp(job, abortController.signal, error);
      return false;
    } finally {
      // After a failure this is the second close, so close has to tolerate repetition. Completion
      // comes last, when #giveUp is done with record and file.
      jobDb?.close();
      resolveCompletion();
    }
  }

  async #giveUp(job: AugmentationJob, signal: AbortSignal, error: unknown): Promise<void> {
    const { registry, vaultDataDir, logger, publish } = this.#environment;
    const { jobId, jobDbPath, augmentationType } = job;
    // The signal decides, not the error, since an abort may surface as whatever the runner throws.
    // Its reason tells a stop, which leaves the record pending, from a cancellation.
    if (signal.reason instanceof JobStopped) {
      // The import's temporary database stays, and the work is listed anew when the vault is next opened.
      logger.info("Augmentation job stopped before its work was listed", { jobId });
      return;
    }
    if (signal.aborted) {
      if (await endJob(registry, jobId, "cancelled")) {
        publish(AugmentationEventType.JOB_CANCELLED, { jobId, augmentationType });
      }
    } else {
      logger.error("Failed to populate task queue", { jobId, error: messageOf(error) });
      await registry.failJob(jobId, messageOf(error));
    }
    await deleteJobDb(vaultDataDir, jobDbPath, logger);
  }
}

/** Whether the job works on a datastore, and not on something of its own. */
export function hasDatastore({ datastoreGuid, sourceId }: AugmentationJob): boolean {
  // An order with neither guid nor import gets a guid like manual-v1-1700000000000, and with an
  // import alone the guid equals sourceId: both give false. Datastore ds1 with import imp1 gives
  // true.
  return datastoreGuid !== sourceId && !datastoreGuid.startsWith(MANUAL_KEY);
}

/** The event of the datastore's way back after which the job derives its data anew. */
export function rewindEventSequenceOf({ sourceType, configJson }: AugmentationJob): number | undefined {
  // For other source types this is false, which the check for a number turns into undefined. A
  // sequence of 0 is kept.
  const sequence = sourceType === "reprocess" && parseRecord(configJson)?.rewindEventSequence;
  return typeof sequence === "number" ? sequence : undefined;
}

function describeJob({ augmentationType, sourceConfig, configJson }: JobOrder, vaultId: string): JobCreation {
  const { datastoreGuid, importId, reaugment } = sourceConfig;
  const rewindEventSequence = reaugment?.rewindEventSequence;
  // Testing the type and not the truth of the value keeps sequence 0 a rewind. A rewind outranks
  // an import as source type, and its sequence is merged into the settings: {"a":1} with 12
  // becomes {"a":1,"rewindEventSequence":12}.
  const isRewind = typeof rewindEventSequence === "number";
  return {
    augmentationType,
    sourceType: isRewind ? "reprocess" : importId ? "import" : "manual",
    sourceId: importId,
    datastoreGuid: datastoreGuid ?? importId ?? `${MANUAL_KEY}${vaultId}-${Date.now()}`,
    vaultId,
    configJson: isRewind ? JSON.stringify({ ...parseRecord(configJson), rewindEventSequence }) : configJson,
  };
}
