/*
 * Adds to the store of questions what runs leave behind: tool calls, usage, reasoning and
 * citations, each in a table of its own and read back by thread. Records go in through one private
 * method that sets their time, and come out through another that sorts by it. The second task is
 * forgetting, by thread or by vault, which deletes in small portions and lets other work go on in
 * between. For a thread, listForgottenRuns has to be called before forgetThread, which needs the
 * ids of the runs and deletes the jobs they are read from.
 */
import { setImmediate as letOthersWork } from "node:timers/promises";
import { parseRecord } from "../../../../../shared/values.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import { stripVaultPrefix, toVaultId } from "../../../database/vault-names.ts";
import type { ForgottenThread } from "../memory/threads/forgotten-threads.ts";
import { HITLStore, JOBS_OF_THREAD } from "./hitl-store.ts";
import { RECORDS_OF_VAULTS } from "./list-vaults-of-jobs.ts";
import type {
  CitationRecord,
  FailedJob,
  New,
  ReasoningTraceRecord,
  ToolCallRecord,
  UsageRecord,
} from "./run-artifacts.ts";
import { RecordFormat, type StoredRow, withoutSecrets } from "./stored-record.ts";

/**
 * The table has a column for each count of tokens, while the record groups them under usage.
 */
type FlatUsageRecord = Omit<UsageRecord, "usage"> & UsageRecord["usage"];

const TOOL_CALLS = new RecordFormat<ToolCallRecord>(["args", "result"]);
const USAGE = new RecordFormat<FlatUsageRecord>([]);
const REASONING = new RecordFormat<ReasoningTraceRecord>([]);
const CITATIONS = new RecordFormat<CitationRecord>([]);

// Single members: the input of a job holds whatever files came with the message.
const FAILED_JOBS = `
  SELECT id, updated_at AS updatedAt, completed_at AS completedAt,
    @threadId AS threadId,
    coalesce(nullif(metadata ->> '$.executionId', ''), id) AS executionId,
    error -> '$.notification' AS notification, error ->> '$.message' AS message
  FROM assistant_jobs
  WHERE (input ->> '$.threadId' = @threadId OR metadata ->> '$.threadId' = @threadId)
    AND status = 'failed' AND json_type(metadata, '$.dependencies.errorDismissed') IS NOT 'true'
  ORDER BY created_at DESC, rowid DESC`;

const RUNS_UNTIL = `
  SELECT coalesce(nullif(metadata ->> '$.executionId', ''), id) AS id FROM assistant_jobs
  WHERE ${JOBS_OF_THREAD} AND created_at <= @forgottenAt`;

/**
 * All ids are bound as one JSON text, such as ["a","b"], so the statement stays the same for any
 * number of runs. An empty list matches nothing.
 */
const OF_RUNS = "execution_id IN (SELECT value FROM json_each(@runIds))";

/** What a thread leaves behind, by tables. */
const FORGOTTEN: readonly (readonly [table: string, condition: string])[] = [
  ["hitl_requests", "metadata ->> '$.threadId' = @threadId AND created_at <= @forgottenAt"],
  [
    "hitl_requests",
    `${OF_RUNS} OR metadata ->> '$.runExecutionId' IN (SELECT value FROM json_each(@runIds))`,
  ],
  ...["tool_calls", "reasoning_traces", "citations"].map(
    (table) => [table, `thread_id = @threadId AND (timestamp <= @forgottenAt OR ${OF_RUNS})`] as const,
  ),
  ["assistant_jobs", `${JOBS_OF_THREAD} AND created_at <= @forgottenAt`],
];

/** Some hold long texts, all of which is overwritten. */
const FORGOTTEN_AT_ONCE = 50;

/** Keeps what the runs of a thread leave behind, also when their jobs are gone. */
export class RunArtifactStore extends HITLStore {
  async recordToolCall(
    call: Omit<New<ToolCallRecord>, "args"> & Partial<Pick<ToolCallRecord, "args">>,
  ): Promise<void> {
    const { args = {}, error } = call;
    // An empty error is stored as NULL, like a missing one. Missing args become an empty object,
    // as the column must not be NULL.
    await this.#record("tool_calls", TOOL_CALLS.toRow({ ...call, args, error: error || null }));
  }

  /** The oldest first, as in the lists below. */
  async getToolCallsByThread(threadId: string): Promise<ToolCallRecord[]> {
    return this.#listOfThread("tool_calls", threadId).map((row) => TOOL_CALLS.toRecord(row));
  }

  /** Without those whose error the user dismissed. The newest first. */
  async getFailedJobsByThread(threadId: string): Promise<FailedJob[]> {
    return this.connection
      .all<Omit<FailedJob, "notification"> & { notification: string | null }>(FAILED_JOBS, { threadId })
      .map(({ notification, ...job }) => ({ ...job, notification: parseRecord(notification) }));
  }

  async recordUsage({ usage, ...record }: New<UsageRecord>): Promise<void> {
    await this.#record("usage_records", USAGE.toRow({ ...record, ...usage }));
  }

  async getUsageByThread(threadId: string): Promise<UsageRecord[]> {
    return this.#listOfThread("usage_records", threadId).map((row) => {
      // Undoes the flattening of recordUsage; what isn't a count of tokens stays at the top level.
      const { promptTokens, completionTokens, totalTokens, cachedTokens, reasoningTokens, ...record } =
        USAGE.toRecord(row);
      return {
        ...record,
        usage: { promptTokens, completionTokens, totalTokens, cachedTokens, reasoningTokens },
      };
    });
  }

  async recordReasoningTrace(trace: New<ReasoningTraceRecord>): Promise<void> {
    // A duration of 0 is stored as NULL, too, so it can't be told from an unknown one.
    await this.#record("reasoning_traces", REASONING.toRow({ ...trace, duration: trace.duration || null }));
  }

  async getReasoningTracesByThread(threadId: string): Promise<ReasoningTraceRecord[]> {
    return this.#listOfThread("reasoning_traces", threadId).map((row) => REASONING.toRecord(row));
  }

  async recordCitation(citation: New<CitationRecord>): Promise<void> {
    await this.#record("citations", CITATIONS.toRow(citation));
  }

  async getCitationsByThread(threadId: string): Promise<CitationRecord[]> {
    return this.#listOfThread("citations", threadId).map((row) => CITATIONS.toRecord(row));
  }

  /** Also those that have come to nothing. */
  listForgottenRuns({ threadId, forgottenAt }: ForgottenThread): string[] {
    // Reads assistant_jobs, so it finds nothing more once forgetThread has deleted the jobs. That
    // table is the last in FORGOTTEN: if the deletion breaks off earlier, the runs can still be
    // listed.
    return this.connection.all<{ id: string }>(RUNS_UNTIL, { threadId, forgottenAt }).map(({ id }) => id);
  }

  /** Deletes what was asked, said and done in these runs of a thread. What they cost is kept. */
  async forgetThread(thread: ForgottenThread): Promise<void> {
    const forgotten = { ...thread, runIds: JSON.stringify(thread.runIds) };
    for (const [table, condition] of FORGOTTEN) {
      // The condition is chosen in a subquery because LIMIT isn't generally available in a DELETE.
      const some = `SELECT rowid FROM ${table} WHERE ${condition} LIMIT ${FORGOTTEN_AT_ONCE}`;
      const forgetSome = () => this.change(`DELETE FROM ${table} WHERE rowid IN (${some})`, forgotten);
      // Goes on until a round deletes nothing: 120 rows take rounds of 50, 50 and 20, and a fourth
      // that finds none. Each round is a write of its own, so what is deleted stays deleted if a
      // later one fails.
      while ((await forgetSome()) > 0) await letOthersWork();
    }
  }

  /** Deletes what was asked and done about a vault. Gives how much that was. */
  async forgetVault(vaultId: string): Promise<number> {
    const sql = `SELECT "table", id FROM (${RECORDS_OF_VAULTS}) WHERE vaultId IN (?, ?)`;
    // Records may name the vault in either form, so both are looked for.
    const names = [toVaultId(vaultId), stripVaultPrefix(vaultId)];
    const rows = await readInThread<{ table: string; id: string }>(this.connection, sql, ...names);
    for (const { table, id } of rows) {
      // The table's name can stand in the SQL since it is one of the two literals in
      // RECORDS_OF_VAULTS. Jobs that haven't ended aren't listed there, and so stay.
      await this.change(`DELETE FROM ${table} WHERE id = ?`, id);
      await letOthersWork();
    }
    return rows.length;
  }

  async #record(table: string, row: StoredRow): Promise<void> {
    // The time comes last in order to win over one in the row. It tells when the record was
    // stored.
    await this.insert(table, { ...withoutSecrets(row), timestamp: Date.now() });
  }

  #listOfThread(table: string, threadId: string): StoredRow[] {
    // Records of the same millisecond keep the order of their rowid.
    return this.connection.all(
      `SELECT * FROM ${table} WHERE thread_id = ? ORDER BY timestamp, rowid`,
      threadId,
    );
  }
}
