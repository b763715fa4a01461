/*
 * Keeps jobs and their results in two maps under the job id. An update puts a new object in the
 * place of the old one, so a job that was handed out before keeps its earlier values. Updates and
 * new results need a job that exists, while reading an unknown one gives undefined or an empty
 * list.
 */
import type { ActionWorkJob, ActionWorkResult } from "./action-work-job.ts";
import {
  type ActionWorkJobFilter,
  type ActionWorkJobPatch,
  type ActionWorkStore,
  DEFAULT_JOB_LIMIT,
  type NewActionWorkJob,
} from "./action-work-store.ts";

/** Forgets everything with the process. */
export class InMemoryActionWorkStore implements ActionWorkStore {
  readonly #jobs = new Map<string, ActionWorkJob>();
  readonly #results = new Map<string, ActionWorkResult[]>();

  async createJob(job: NewActionWorkJob): Promise<ActionWorkJob> {
    if (this.#jobs.has(job.jobId)) throw new Error(`Action work job '${job.jobId}' already exists`);
    const now = Date.now();
    const created: ActionWorkJob = {
      ...job,
      status: "queued",
      progress: { completed: 0, total: 0 },
      cancelRequested: false,
      createdAt: now,
      updatedAt: now,
    };
    this.#jobs.set(job.jobId, created);
    return created;
  }

  async getJob(jobId: string): Promise<ActionWorkJob | undefined> {
    return this.#jobs.get(jobId);
  }

  async listJobs({ limit = DEFAULT_JOB_LIMIT, ...wanted }: ActionWorkJobFilter = {}) {
    // A filter given as undefined must not count: compared as it is, it would match only jobs that
    // lack the field.
    const criteria = Object.entries(wanted).filter(([, value]) => value !== undefined);
    // The map yields jobs in the order of their creation. Reversing them before the stable sort
    // puts the later of two jobs with equal times first: A and B at 100 and C at 200 come out as
    // C, B, A.
    return [...this.#jobs.values()]
      .filter((job) => criteria.every(([field, value]) => job[field as keyof typeof wanted] === value))
      .reverse()
      .sort((one, other) => other.createdAt - one.createdAt)
      .slice(0, limit);
  }

  async updateJob(jobId: string, { progress, metadata, ...changes }: ActionWorkJobPatch) {
    const job = this.#find(jobId);
    // Progress and metadata are merged member by member: progress 2 of 5 patched with only
    // completed 3 becomes 3 of 5.
    const updated: ActionWorkJob = {
      ...job,
      ...givenOf(changes),
      progress: { ...job.progress, ...givenOf(progress) },
      ...(metadata && { metadata: { ...job.metadata, ...metadata } }),
      updatedAt: Date.now(),
    };
    this.#jobs.set(jobId, updated);
    return updated;
  }

  async appendResult(result: Omit<ActionWorkResult, "createdAt">): Promise<ActionWorkResult> {
    // Called only for its error when the job is unknown.
    this.#find(result.jobId);
    const appended = { ...result, createdAt: Date.now() };
    this.#results.set(result.jobId, [...(this.#results.get(result.jobId) ?? []), appended]);
    return appended;
  }

  async listResults(jobId: string): Promise<readonly ActionWorkResult[]> {
    return this.#results.get(jobId) ?? [];
  }

  #find(jobId: string): ActionWorkJob {
    const job = this.#jobs.get(jobId);
    if (!job) throw new Error(`Action work job '${jobId}' not found`);
    return job;
  }
}

/**
 * Drops undefined members, which would otherwise overwrite stored values when spread. Null, 0 and
 * false stay.
 */
function givenOf<Members extends object>(members: Members = {} as Members): Partial<Members> {
  const given = Object.entries(members).filter(([, value]) => value !== undefined);
  return Object.fromEntries(given) as Partial<Members>;
}
