/*
 * Stores jobs and their results in two SQLite tables and turns rows into objects and back. Reads
 * go straight to a connection, while writes pass through one helper. Creating, updating and
 * appending read the row back in the same write, so callers get what the database holds. Lists are
 * ordered by time and then by rowid, which settles equal times.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import type { ActionWorkJob, ActionWorkResult } from "./action-work-job.ts";
import {
  type ActionWorkJobRow,
  type ActionWorkResultRow,
  toJob,
  toJson,
  toResult,
} from "./action-work-rows.ts";
import {
  type ActionWorkJobFilter,
  type ActionWorkJobPatch,
  type ActionWorkStore,
  DEFAULT_JOB_LIMIT,
  type NewActionWorkJob,
} from "./action-work-store.ts";

/**
 * A job starts as queued, with one time for both created_at and updated_at. Columns not named
 * here, such as cancel_requested, take the defaults of the table.
 */
const INSERT_JOB = `INSERT INTO action_work_jobs (
    job_id, action_id, vault_id, actor_id, actor_type, surface, invocation_id, status, execution_mode,
    persistence_mode, idempotency_key, metadata_json, created_at, updated_at
  ) VALUES (
    @jobId, @actionId, @vaultId, @actorId, @actorType, @surface, @invocationId, 'queued', @executionMode,
    @persistenceMode, @idempotencyKey, @metadata, @now, @now
  )`;
const INSERT_RESULT = `INSERT INTO action_work_results (
    result_id, job_id, sink_type, status, result_ref, payload_json, created_at
  ) VALUES (@resultId, @jobId, @sinkType, @status, @ref, @payload, @now)`;
/**
 * In SQL, the right-hand sides of SET see the row as it was before the update, so each CASE tests
 * the old status although status changes too. A running job becomes failed with the given reason;
 * a canceling one becomes canceled and keeps its error columns. Jobs in other states aren't
 * touched.
 */
const END_UNFINISHED_JOBS = `UPDATE action_work_jobs SET
    error_type = CASE status WHEN 'canceling' THEN error_type ELSE 'handler-failed' END,
    error_message = CASE status WHEN 'canceling' THEN error_message ELSE @reason END,
    status = CASE status WHEN 'canceling' THEN 'canceled' ELSE 'failed' END,
    completed_at = @now, updated_at = @now
  WHERE status IN ('queued', 'running', 'canceling')`;

/** Keeps jobs beyond the process, in the database of receipts. */
export class SqliteActionWorkStore implements ActionWorkStore {
  readonly #connect: () => QueryConnection;

  /** The connection is asked for anew each time: a refresh may have closed the last one. */
  constructor(connect: () => QueryConnection) {
    this.#connect = connect;
  }

  /** For jobs that an earlier process has left behind: nobody works on them any more. */
  async endUnfinishedJobs(reason: string): Promise<void> {
    await this.#write((connection) => connection.run(END_UNFINISHED_JOBS, { reason, now: Date.now() }));
  }

  createJob(job: NewActionWorkJob): Promise<ActionWorkJob> {
    const { surface = null, idempotencyKey = null } = job;
    // The time is taken at the call, so a write that has to wait still records when it was asked
    // for.
    const row = { ...job, surface, idempotencyKey, metadata: toJson(job.metadata), now: Date.now() };
    return this.#write((connection) => {
      connection.run(INSERT_JOB, row);
      return readJob(connection, job.jobId) ?? fail(`Action work job '${job.jobId}' was not created`);
    });
  }

  async getJob(jobId: string): Promise<ActionWorkJob | undefined> {
    return readJob(this.#connect(), jobId);
  }

  async listJobs(filter: ActionWorkJobFilter = {}): Promise<readonly ActionWorkJob[]> {
    const { vaultId, actionId, status, invocationId, limit = DEFAULT_JOB_LIMIT } = filter;
    const connection = this.#connect();
    // Each filter given adds a condition, and a job must meet them all: vault "v1" with status
    // "running" gives only running jobs of that vault. An empty filter gives the newest jobs of
    // all vaults, up to the limit.
    let query = connection.compose.selectFrom("action_work_jobs").selectAll();
    if (vaultId !== undefined) query = query.where("vault_id", "=", vaultId);
    if (actionId !== undefined) query = query.where("action_id", "=", actionId);
    if (status !== undefined) query = query.where("status", "=", status);
    if (invocationId !== undefined) query = query.where("invocation_id", "=", invocationId);
    // Of two jobs created in the same millisecond, the one inserted later comes first, as in the
    // in-memory store.
    const newestFirst = query.orderBy("created_at", "desc").orderBy("rowid", "desc").limit(limit);
    return connection.all(newestFirst.$castTo<ActionWorkJobRow>()).map(toJob);
  }

  updateJob(jobId: string, patch: ActionWorkJobPatch): Promise<ActionWorkJob> {
    return this.#write((connection) => {
      // Read inside the write because toColumns merges the patch into the stored metadata. Read
      // before it, the job could be changed by another update while this one waits, and that
      // change would be lost.
      const job = readJob(connection, jobId) ?? fail(`Action work job '${jobId}' not found`);
      // Setting updated_at also gives an empty patch a column to write, so the statement stays
      // valid.
      const changes = { ...toColumns(patch, job), updated_at: Date.now() };
      connection.run(
        connection.compose.updateTable("action_work_jobs").set(changes).where("job_id", "=", jobId),
      );
      return readJob(connection, jobId) ?? fail(`Action work job '${jobId}' not found after update`);
    });
  }

  appendResult(result: Omit<ActionWorkResult, "createdAt">): Promise<ActionWorkResult> {
    const { resultId, ref = null } = result;
    const row = { ...result, ref, payload: toJson(result.payload), now: Date.now() };
    return this.#write((connection) => {
      connection.run(INSERT_RESULT, row);
      const appended = connection.get<ActionWorkResultRow>(
        "SELECT * FROM action_work_results WHERE result_id = ?",
        resultId,
      );
      return appended ? toResult(appended) : fail(`Action work result '${resultId}' was not created`);
    });
  }

  async listResults(jobId: string): Promise<readonly ActionWorkResult[]> {
    // Oldest first, unlike the jobs; results of the same millisecond keep the order in which they
    // were added.
    const rows = this.#connect().all<ActionWorkResultRow>(
      "SELECT * FROM action_work_results WHERE job_id = ? ORDER BY created_at, rowid",
      jobId,
    );
    return rows.map(toResult);
  }

  /**
   * Takes the connect function along rather than a connection, so the helper asks for one itself.
   */
  #write<Result>(write: (connection: QueryConnection) => Result): Promise<Result> {
    return writeWithoutStalling(this.#connect, write);
  }
}

function readJob(connection: QueryConnection, jobId: string): ActionWorkJob | undefined {
  const row = connection.get<ActionWorkJobRow>("SELECT * FROM action_work_jobs WHERE job_id = ?", jobId);
  // A missing row gives undefined, not an error: getJob passes that on, while the writing methods
  // turn it into a failure.
  return row && toJob(row);
}

/** Only the columns that the patch changes: those that are undefined are left out of the update. */
function toColumns(patch: ActionWorkJobPatch, { metadata }: ActionWorkJob): Partial<ActionWorkJobRow> {
  const { progress, cancelRequested, error } = patch;
  // The flag is stored as 1 or 0, and undefined has to be kept apart, since Number would make it
  // NaN. Where toJson gives null, the column is left as it is, so a patch can't clear a stored
  // result. Metadata is merged at the top level: {a: 1, b: 2} patched with {b: 3} is written as
  // {a: 1, b: 3}.
  return {
    status: patch.status,
    progress_completed: progress?.completed,
    progress_total: progress?.total,
    progress_message: progress?.message,
    cancel_requested: cancelRequested === undefined ? undefined : Number(cancelRequested),
    started_at: patch.startedAt,
    completed_at: patch.completedAt,
    error_type: error?.type,
    error_message: error?.message,
    result_json: toJson(patch.result) ?? undefined,
    metadata_json: patch.metadata && (toJson({ ...metadata, ...patch.metadata }) ?? undefined),
  };
}

/**
 * Returning never lets it stand after ?? without widening the type of the expression.
 */
function fail(message: string): never {
  throw new Error(message);
}
