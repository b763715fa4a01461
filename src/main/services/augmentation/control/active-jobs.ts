import { withinTime } from "../../../core/workers/within-time.ts";
import type { AugmentationJob, AugmentationType } from "../jobs/augmentation-job.ts";

export interface ActiveJobHandle {
  /** Aborted with a `JobStopped`, the job goes on later; with anything else, it is cancelled. */
  readonly abortController: AbortController;
  /** Comes once all is tidied up, also after a failure. */
  readonly completionPromise: Promise<void>;
  readonly resolveCompletion: () => void;
}

interface ActiveJob extends ActiveJobHandle {
  readonly vaultId: string;
  /** Nothing while the job's queue is only being filled. */
  readonly runningType: AugmentationType | undefined;
}

/** The jobs that this process is at work on, in whichever vault. */
export class ActiveJobs {
  readonly #jobs = new Map<string, ActiveJob>();

  /** Its queue is being filled, or it runs: never both, nor twice. */
  begin({ jobId, vaultId, augmentationType }: AugmentationJob, work: "fill" | "run"): ActiveJobHandle {
    const { promise: completionPromise, resolve } = Promise.withResolvers<void>();
    const job: ActiveJob = {
      vaultId,
      runningType: work === "run" ? augmentationType : undefined,
      abortController: new AbortController(),
      completionPromise,
      resolveCompletion: () => {
        if (this.#jobs.get(jobId) === job) this.#jobs.delete(jobId);
        resolve();
      },
    };
    this.#jobs.set(jobId, job);
    return job;
  }

  has(jobId: string): boolean {
    return this.#jobs.has(jobId);
  }

  /** Reads no database, and counts a job until its last write is done. */
  countRunning(augmentationType: AugmentationType, vaultId: string): number {
    const jobs = [...this.#jobs.values()];
    return jobs.filter((job) => job.vaultId === vaultId && job.runningType === augmentationType).length;
  }

  abort(jobId: string, reason?: Error): void {
    this.#jobs.get(jobId)?.abortController.abort(reason);
  }

  /** Gives the ids of the jobs. */
  abortAll(vaultId: string, reason: Error): string[] {
    const jobIds = this.#idsOf(vaultId);
    for (const jobId of jobIds) this.abort(jobId, reason);
    return jobIds;
  }

  /** At once when nobody is at work on the job. */
  async whenEnded(jobId: string): Promise<void> {
    await this.#jobs.get(jobId)?.completionPromise;
  }

  /** Waits for all jobs, or those of one vault. Fails when they take too long. */
  async settle(timeoutMs: number, vaultId?: string): Promise<void> {
    const jobIds = this.#idsOf(vaultId);
    try {
      await withinTime(timeoutMs, "Time is up", Promise.all(jobIds.map((jobId) => this.whenEnded(jobId))));
    } catch (cause) {
      const restless = this.#idsOf(vaultId).join(", ");
      throw new Error(`Timed out waiting for active augmentation jobs: ${restless}`, { cause });
    }
  }

  #idsOf(vaultId: string | undefined): string[] {
    return [...this.#jobs].flatMap(([jobId, job]) =>
      (vaultId ?? job.vaultId) === job.vaultId ? [jobId] : [],
    );
  }
}
