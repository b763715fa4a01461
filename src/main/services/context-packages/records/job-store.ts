import type { PackageChunk } from "../../../../../shared/context-packages/package-manifest.ts";
import type {
  ContextPackageDelivery,
  ContextPackageProfile,
  ContextPackageStatus,
} from "../../../../../shared/context-packages/package-requests.ts";
import type { ContextPackageSummary } from "../../../../../shared/context-packages/package-results.ts";
import type { SourceAccounting } from "../../../../../shared/context-packages/source-inventory.ts";
import type { SourceSelector } from "../../../../../shared/context-packages/source-selector.ts";
import { RetryPolicy } from "../../../core/retry/retry-policy.ts";
import { isSqliteBusyError } from "../../../core/retry/sqlite-busy-error.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { DatabaseAPI } from "../../../database/database-api.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import type { StagedArtifact } from "../files/artifact-store.ts";
import { findPackage, type PackageIds, type PackageReference } from "./find-package.ts";
import { insertArtifacts, insertChunks } from "./package-content-rows.ts";
import { type SummaryRow, toPackageSummary } from "./to-package-summary.ts";

export interface QueuedJob {
  readonly jobId: string;
  readonly selectors: readonly SourceSelector[];
  readonly deliveries: readonly ContextPackageDelivery[];
  readonly invocationId: string;
  readonly actorId: string;
}

export interface NewPackage {
  readonly jobId: string;
  readonly packageId: string;
  readonly profile: ContextPackageProfile;
  readonly selectors: readonly SourceSelector[];
  readonly sourceAccounting: SourceAccounting;
  readonly title?: string | undefined;
}

export interface FinishedPackage {
  readonly jobId: string;
  readonly packageId: string;
  readonly manifestArtifactRef: string;
  readonly artifacts: readonly StagedArtifact[];
  readonly chunks: readonly PackageChunk[];
}

/** Some hours: an update of a large source keeps the vault to itself until it is done. */
const LONG_PATIENCE = { maxAttempts: 1000 };

const DEFAULT_LIST_LENGTH = 25;
const LONGEST_LIST = 100;

const INSERT_JOB = `
  INSERT INTO vault_context_package_job
    (job_id, status, progress_percent, selectors_json, delivery_json, invocation_id, actor_id, created_at, updated_at)
  VALUES (?, 'queued', 0, ?, ?, ?, ?, ?, ?)`;

const START_JOB = `
  UPDATE vault_context_package_job
  SET package_id = ?, status = 'running', progress_stage = 'accepted', updated_at = ?, started_at = ?
  WHERE job_id = ? AND status = 'queued'`;

const INSERT_PACKAGE = `
  INSERT INTO vault_context_package
    (package_id, job_id, status, profile, selectors_json, source_accounting_json, metadata_json, created_at, updated_at)
  VALUES (?, ?, 'running', ?, ?, ?, ?, ?, ?)`;

const UPDATE_PROGRESS = `
  UPDATE vault_context_package_job SET progress_stage = ?, progress_percent = ?, updated_at = ?
  WHERE job_id = ? AND status IN ('queued', 'running')`;

const COMPLETE_JOB = `
  UPDATE vault_context_package_job
  SET status = 'succeeded', progress_stage = 'finalized', progress_percent = 100, updated_at = ?, finished_at = ?
  WHERE job_id = ? AND status = 'running'`;

const END_JOB = `
  UPDATE vault_context_package_job
  SET status = @status, progress_stage = @status, error = @error, updated_at = @now, finished_at = @now
  WHERE job_id = @jobId AND status IN ('queued', 'running')`;

const END_PACKAGE = `
  UPDATE vault_context_package
  SET status = ?, manifest_artifact_ref = ?, updated_at = ?, finalized_at = ? WHERE job_id = ?`;

const ABANDONED_JOBS = `
  SELECT job_id AS jobId, package_id AS packageId FROM vault_context_package_job
  WHERE status IN ('queued', 'running') AND job_id NOT IN (SELECT value FROM json_each(?))`;

const SUMMARIES = `
  SELECT job.job_id, job.status AS job_status, job.progress_stage, job.progress_percent, job.error,
    job.created_at AS job_created_at, job.updated_at AS job_updated_at, package.package_id, package.status,
    package.source_accounting_json, package.metadata_json ->> '$.title' AS title, package.created_at, package.updated_at
  FROM vault_context_package_job AS job
    LEFT JOIN vault_context_package AS package ON package.package_id = job.package_id`;

/**
 * The records of the packages of a vault, and of the jobs that make them. A job that has ended never changes again: a
 * cancellation holds, however far the work has come.
 */
export class JobStore {
  readonly #dbApi: DatabaseAPI;
  readonly #patience: RetryPolicy;

  /** Work in the background outlasts whoever keeps the vault locked. People hear of it soon. */
  constructor(dbApi: DatabaseAPI, { isInBackground = false } = {}) {
    this.#dbApi = dbApi;
    this.#patience = new RetryPolicy(isInBackground ? LONG_PATIENCE : { maxAttempts: 1 });
  }

  async createQueuedJob(
    vaultId: string,
    { jobId, selectors, deliveries, invocationId, actorId }: QueuedJob,
  ): Promise<void> {
    const now = Date.now();
    const selectorsJson = JSON.stringify(selectors);
    const deliveryJson = JSON.stringify(deliveries);
    await this.#write(vaultId, (rows) =>
      rows.run(INSERT_JOB, jobId, selectorsJson, deliveryJson, invocationId, actorId, now, now),
    );
  }

  /** False where the job doesn't wait any more. */
  createPackageForJob(
    vaultId: string,
    { jobId, packageId, profile, selectors, sourceAccounting, title }: NewPackage,
  ): Promise<boolean> {
    const now = Date.now();
    const selectorsJson = JSON.stringify(selectors);
    const accountingJson = JSON.stringify(sourceAccounting);
    const metadataJson = title === undefined ? null : JSON.stringify({ title });
    return this.#write(vaultId, (rows) => {
      if (rows.run(START_JOB, packageId, now, now, jobId).changes === 0) return false;
      const json = [selectorsJson, accountingJson, metadataJson];
      rows.run(INSERT_PACKAGE, packageId, jobId, profile, ...json, now, now);
      return true;
    });
  }

  async updateProgress(
    vaultId: string,
    { jobId, stage, percent }: { readonly jobId: string; readonly stage: string; readonly percent: number },
  ): Promise<void> {
    const wholePercent = Math.min(100, Math.max(0, Math.round(percent)));
    const now = Date.now();
    await this.#write(vaultId, (rows) => {
      rows.run(UPDATE_PROGRESS, stage, wholePercent, now, jobId);
      rows.run(
        "UPDATE vault_context_package SET updated_at = ? WHERE job_id = ? AND status = 'running'",
        now,
        jobId,
      );
    });
  }

  /** Records all that the package holds. False where the job doesn't run any more. */
  markSucceeded(
    vaultId: string,
    { jobId, packageId, manifestArtifactRef, artifacts, chunks }: FinishedPackage,
  ): Promise<boolean> {
    const now = Date.now();
    return this.#write(vaultId, (rows) => {
      if (rows.run(COMPLETE_JOB, now, now, jobId).changes === 0) return false;
      rows.run(END_PACKAGE, "succeeded", manifestArtifactRef, now, now, jobId);
      insertArtifacts(rows, artifacts, now);
      insertChunks(rows, packageId, chunks);
      return true;
    });
  }

  /** False where the job had ended already. */
  markFailed(vaultId: string, jobId: string, error: string): Promise<boolean> {
    return this.#end(vaultId, jobId, "failed", error);
  }

  /** False where there is no such job, or where it had ended already. */
  markCanceled(vaultId: string, jobId: string): Promise<boolean> {
    return this.#end(vaultId, jobId, "canceled", null);
  }

  /** Ends the jobs whose process has ended without them. Answers what packages they had begun. */
  failAbandonedJobs(vaultId: string, runningJobIds: ReadonlySet<string>, error: string): Promise<string[]> {
    const now = Date.now();
    return this.#write(vaultId, (rows) => {
      const abandoned = rows.all<{ jobId: string; packageId: string | null }>(
        ABANDONED_JOBS,
        // Others may have begun while this waited for its turn.
        JSON.stringify([...runningJobIds]),
      );
      for (const { jobId } of abandoned) endJob(rows, { jobId, status: "failed", error, now });
      return abandoned.flatMap(({ packageId }) => packageId ?? []);
    });
  }

  async delete(vaultId: string, jobId: string): Promise<void> {
    await this.#write(vaultId, (rows) => {
      rows.run("DELETE FROM vault_context_package WHERE job_id = ?", jobId);
      rows.run("DELETE FROM vault_context_package_job WHERE job_id = ?", jobId);
    });
  }

  /** A deleted job is canceled too. */
  isCanceled(vaultId: string, jobId: string): boolean {
    const sql = "SELECT status FROM vault_context_package_job WHERE job_id = ?";
    const { status = "canceled" } = this.#dbApi.vault(vaultId).get<{ status: string }>(sql, jobId) ?? {};
    return status === "canceled";
  }

  getByJobId(vaultId: string, jobId: string): ContextPackageSummary | undefined {
    const row = this.#dbApi.vault(vaultId).get<SummaryRow>(`${SUMMARIES} WHERE job.job_id = ?`, jobId);
    return row && toPackageSummary(row, vaultId);
  }

  findPackage(vaultId: string, ids: PackageIds): PackageReference | undefined {
    return findPackage(this.#dbApi.vault(vaultId), ids);
  }

  /** The last changed come first. */
  list(
    vaultId: string,
    {
      limit = DEFAULT_LIST_LENGTH,
      status,
    }: { readonly limit?: number | undefined; readonly status?: ContextPackageStatus | undefined } = {},
  ): ContextPackageSummary[] {
    const length = Math.min(LONGEST_LIST, Math.max(1, limit));
    const sql = `${SUMMARIES} WHERE job.status = ifnull(?, job.status) ORDER BY job.updated_at DESC LIMIT ?`;
    const rows = this.#dbApi.vault(vaultId).all<SummaryRow>(sql, status ?? null, length);
    return rows.map((row) => toPackageSummary(row, vaultId));
  }

  #end(
    vaultId: string,
    jobId: string,
    status: "failed" | "canceled",
    error: string | null,
  ): Promise<boolean> {
    const now = Date.now();
    return this.#write(vaultId, (rows) => endJob(rows, { jobId, status, error, now }));
  }

  #write<Result>(vaultId: string, work: (rows: QueryConnection) => Result): Promise<Result> {
    const write = () => writeWithoutStalling(() => this.#dbApi.vault(vaultId), work);
    return this.#patience.execute(write, isSqliteBusyError);
  }
}

interface JobEnd {
  readonly jobId: string;
  readonly status: "failed" | "canceled";
  readonly error: string | null;
  readonly now: number;
}

function endJob(rows: QueryConnection, end: JobEnd): boolean {
  if (rows.run(END_JOB, end).changes === 0) return false;
  rows.run(END_PACKAGE, end.status, null, end.now, end.now, end.jobId);
  return true;
}
