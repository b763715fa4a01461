import { randomUUID } from "node:crypto";
import Database from "better-sqlite3";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { setUpConnection } from "../../../database/connection/set-up-connection.ts";
import type { AgentJob, AgentJobPatch, AgentJobStatus, NewAgentJob } from "./agent-job.ts";
import { createJobTables } from "./create-job-tables.ts";
import type { OwedReply } from "./owed-reply.ts";
import { RunArtifactStore } from "./run-artifact-store.ts";
import { RecordFormat, type StoredRow, withoutSecrets } from "./stored-record.ts";

const JOBS = new RecordFormat<AgentJob>(["input", "output", "error", "metadata", "tags"], { input: {} });

const CHILDREN_FIRST = [
  "tool_calls",
  "usage_records",
  "reasoning_traces",
  "citations",
  "hitl_responses",
  "hitl_requests",
  "assistant_jobs",
];

const THREAD_OF_JOB = "coalesce(input ->> '$.threadId', metadata ->> '$.threadId')";

export interface OpenChat extends Pick<AgentJob, "id" | "createdAt"> {
  readonly status: "running" | "pending" | "paused";
  readonly threadId: string | null;
  readonly prompt: string | null;
}

/** To be raised when older versions of the application could no longer use the file. */
const FILE_VERSION = 0;

export class NewerJobsError extends Error {}

/** Keeps the assistant's jobs, what it asks people during them and what they leave behind. */
export class SQLiteJobStore extends RunArtifactStore {
  /** A file's path, or ":memory:". */
  constructor(location: string) {
    const raw = new Database(location.replace(/^file:/, ""));
    try {
      setUpConnection(raw);
    } catch (error) {
      raw.close();
      throw error;
    }
    super(new QueryConnection(raw));
  }

  async initialize(): Promise<void> {
    const version = this.connection.raw.pragma("user_version", { simple: true });
    if (Number(version) > FILE_VERSION) throw new NewerJobsError(`The file has version ${version}`);
    createJobTables(this.connection);
  }

  async clear(): Promise<void> {
    await this.write((connection) => {
      for (const table of CHILDREN_FIRST) connection.run(`DELETE FROM ${table}`);
    });
  }

  close(): void {
    this.connection.raw.close();
  }

  async createJob(request: NewAgentJob): Promise<AgentJob> {
    const now = Date.now();
    const id = request.id ?? randomUUID();
    const { priority = 0, maxRetries = 3, type, source, input, metadata, tags } = request;
    const job: AgentJob = {
      id,
      type,
      source,
      status: "pending",
      priority,
      input,
      retryCount: 0,
      maxRetries,
      ...(metadata && { metadata }),
      ...(tags && { tags }),
      createdAt: now,
      updatedAt: now,
    };
    await this.insert("assistant_jobs", JOBS.toRow(job));
    return job;
  }

  async getJob(id: string): Promise<AgentJob | undefined> {
    const row = this.connection.get<StoredRow>("SELECT * FROM assistant_jobs WHERE id = ?", id);
    return row && JOBS.toRecord(row);
  }

  async updateJob(id: string, patch: AgentJobPatch): Promise<AgentJob> {
    // Providers quote keys in their errors.
    const columns = withoutSecrets(JOBS.toRow({ ...patch, updatedAt: Date.now() }), ["error"]);
    const row = await this.write((connection) =>
      connection.get(
        connection.compose.updateTable("assistant_jobs").set(columns).where("id", "=", id).returningAll(),
      ),
    );
    if (!row) throw new Error(`Job ${id} not found`);
    return JOBS.toRecord(row);
  }

  /** Changes a job only while it stands as it is expected to. Whether it did. */
  async moveJob(id: string, from: readonly AgentJobStatus[], patch: AgentJobPatch): Promise<boolean> {
    const columns = withoutSecrets(JOBS.toRow({ ...patch, updatedAt: Date.now() }), ["error"]);
    return this.write((connection) => {
      const { compose } = connection;
      const update = compose.updateTable("assistant_jobs").set(columns).where("id", "=", id);
      return connection.run(update.where("status", "in", from)).changes > 0;
    });
  }

  /** To be called before a run changes anything outside its conversation: it is not repeated then. */
  async noteChange(id: string, actionName: string): Promise<void> {
    await this.change(
      `UPDATE assistant_jobs SET metadata = json_set(
         coalesce(metadata, '{}'), '$.changes', json_insert(coalesce(metadata -> '$.changes', '[]'), '$[#]', ?)
       ) WHERE id = ?`,
      actionName,
      id,
    );
  }

  /** To be called when a job that runs waits for a person: its next interruption doesn't count. */
  async noteAsking(id: string): Promise<void> {
    const sql = `UPDATE assistant_jobs SET metadata = json_set(coalesce(metadata, '{}'), '$.isAsking', json('true'))
      WHERE id = ?`;
    await this.change(sql, id);
  }

  async noteAnswered(id: string): Promise<void> {
    await this.change(
      "UPDATE assistant_jobs SET metadata = json_remove(metadata, '$.isAsking') WHERE id = ?",
      id,
    );
  }

  /** Takes the next job that belongs to none of these conversations. It is running from then on: nobody else gets it. */
  async pollNextJob(busyThreadIds: readonly string[] = []): Promise<AgentJob | undefined> {
    const row = await this.write((connection) =>
      connection.get<StoredRow>(
        `UPDATE assistant_jobs SET status = 'running', started_at = @now, updated_at = @now
         WHERE status = 'pending' AND id = (
           SELECT id FROM assistant_jobs WHERE status = 'pending' AND (
             @busy = '[]' OR coalesce(${THREAD_OF_JOB}, '') NOT IN (SELECT value FROM json_each(@busy))
           ) ORDER BY priority DESC, created_at, rowid LIMIT 1
         ) RETURNING *`,
        { now: Date.now(), busy: JSON.stringify(busyThreadIds) },
      ),
    );
    return row && JOBS.toRecord(row);
  }

  /**
   * To be called before the first job is taken: whatever is running then was interrupted. Each job counts how often that
   * has happened to it, but for the times when it only waited for a person.
   */
  async recoverOrphanedJobs(): Promise<number> {
    return this.change(
      `UPDATE assistant_jobs SET status = 'pending', started_at = NULL, updated_at = ?,
         metadata = json_remove(json_set(
           coalesce(metadata, '{}'), '$.interruptions',
           coalesce(metadata ->> '$.interruptions', 0) + (metadata -> '$.isAsking' IS NULL)
         ), '$.isAsking')
       WHERE status = 'running'`,
      Date.now(),
    );
  }

  /** The chats that have not ended, in the order in which they are answered. Uploads are left out. */
  async listOpenChats(): Promise<OpenChat[]> {
    return this.connection.all<OpenChat>(
      `SELECT id, status, created_at AS createdAt,
         input ->> '$.threadId' AS threadId, input ->> '$.prompt' AS prompt
       FROM assistant_jobs WHERE status IN ('running', 'pending', 'paused') AND type = 'chat'
       ORDER BY status = 'running' DESC, status = 'paused', priority DESC, created_at, rowid`,
    );
  }

  /** What waits for something to happen, by its ids. */
  async listPutAside(): Promise<string[]> {
    const paused = this.connection.all<{ id: string }>(
      "SELECT id FROM assistant_jobs WHERE status = 'paused' ORDER BY created_at, rowid",
    );
    return paused.map(({ id }) => id);
  }

  /** The answers that chats outside the application still wait for, the oldest first. */
  async listOwedReplies(): Promise<OwedReply[]> {
    return this.connection.all<OwedReply>(
      `SELECT id AS executionId, type, ${THREAD_OF_JOB} AS threadId,
         metadata ->> '$.replyTo.botId' AS botId, metadata ->> '$.replyTo.chatId' AS chatId,
         metadata ->> '$.replyTo.messageId' AS messageId
       FROM assistant_jobs WHERE metadata -> '$.replyTo' IS NOT NULL ORDER BY created_at, rowid`,
    );
  }

  async noteReply(id: string): Promise<void> {
    await this.change(
      "UPDATE assistant_jobs SET metadata = json_remove(metadata, '$.replyTo') WHERE id = ?",
      id,
    );
  }

  /** Deletes jobs that were completed longer ago than this. */
  async cleanup(maxAgeMs: number): Promise<number> {
    return this.change(
      "DELETE FROM assistant_jobs WHERE status = 'completed' AND completed_at < ?",
      Date.now() - maxAgeMs,
    );
  }

  /** The newest first. */
  async getJobsByThread(threadId: string, statuses: readonly AgentJobStatus[] = []): Promise<AgentJob[]> {
    return this.connection
      .all<StoredRow>(
        `SELECT * FROM assistant_jobs
         WHERE (input ->> '$.threadId' = @threadId OR metadata ->> '$.threadId' = @threadId)
           AND (@statuses = '[]' OR status IN (SELECT value FROM json_each(@statuses)))
         ORDER BY created_at DESC, rowid DESC`,
        { threadId, statuses: JSON.stringify(statuses) },
      )
      .map((row) => JOBS.toRecord(row));
  }
}
