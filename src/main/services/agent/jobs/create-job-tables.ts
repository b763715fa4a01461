/*
 * Creates the tables and indexes that hold the assistant's jobs, the questions put to people,
 * their answers and what runs leave behind, by running one fixed list of statements from top to
 * bottom. Jobs come first because four later tables refer to them: when a job is deleted, its tool
 * calls, usage, reasoning and citations stay with an empty job_id, whereas an answer goes with its
 * question. An index on a JSON member serves a query only if that spells the expression in the
 * same way, such as input ->> '$.threadId', and a partial index only if the query's condition
 * implies its own.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { messageOf } from "../../../libs/message-of.ts";

// A thread keeps what its runs left behind, also when their jobs are gone.
const OF_A_JOB = "job_id TEXT REFERENCES assistant_jobs(id) ON DELETE SET NULL";

/** Parents come before the tables that refer to them. */
const STATEMENTS = [
  `CREATE TABLE IF NOT EXISTS assistant_jobs (
    id TEXT PRIMARY KEY NOT NULL,
    type TEXT NOT NULL,
    source TEXT NOT NULL,
    status TEXT NOT NULL,
    priority INTEGER NOT NULL DEFAULT 0,
    input TEXT NOT NULL,
    output TEXT,
    error TEXT,
    metadata TEXT,
    tags TEXT,
    retry_count INTEGER NOT NULL DEFAULT 0,
    max_retries INTEGER NOT NULL DEFAULT 3,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL,
    started_at INTEGER,
    completed_at INTEGER
  )`,
  `CREATE INDEX IF NOT EXISTS idx_assistant_jobs_pending ON assistant_jobs(priority DESC, created_at)
   WHERE status = 'pending'`,
  `CREATE INDEX IF NOT EXISTS idx_assistant_jobs_open ON assistant_jobs(status)
   WHERE status IN ('running', 'pending', 'paused')`,
  "CREATE INDEX IF NOT EXISTS idx_assistant_jobs_input_thread ON assistant_jobs(input ->> '$.threadId')",
  "CREATE INDEX IF NOT EXISTS idx_assistant_jobs_metadata_thread ON assistant_jobs(metadata ->> '$.threadId')",
  `CREATE INDEX IF NOT EXISTS idx_assistant_jobs_owed ON assistant_jobs(created_at)
   WHERE metadata -> '$.replyTo' IS NOT NULL`,
  `CREATE TABLE IF NOT EXISTS hitl_requests (
    id TEXT PRIMARY KEY NOT NULL,
    execution_id TEXT NOT NULL,
    type TEXT NOT NULL,
    requested_by TEXT NOT NULL,
    respond_to TEXT NOT NULL,
    title TEXT NOT NULL,
    description TEXT,
    status TEXT NOT NULL,
    approval_data TEXT,
    input_data TEXT,
    selection_data TEXT,
    confirmation_data TEXT,
    cost_preview_data TEXT,
    plan_preview_data TEXT,
    created_at INTEGER NOT NULL,
    expires_at INTEGER,
    responded_at INTEGER,
    metadata TEXT
  )`,
  "CREATE INDEX IF NOT EXISTS idx_hitl_requests_execution ON hitl_requests(execution_id, created_at)",
  "CREATE INDEX IF NOT EXISTS idx_hitl_requests_run ON hitl_requests(metadata ->> '$.runExecutionId')",
  "CREATE INDEX IF NOT EXISTS idx_hitl_requests_thread ON hitl_requests(metadata ->> '$.threadId')",
  "CREATE INDEX IF NOT EXISTS idx_hitl_requests_status ON hitl_requests(status, created_at)",
  `CREATE TABLE IF NOT EXISTS hitl_responses (
    request_id TEXT PRIMARY KEY NOT NULL REFERENCES hitl_requests(id) ON DELETE CASCADE,
    execution_id TEXT NOT NULL,
    responded_at INTEGER NOT NULL,
    responded_by TEXT NOT NULL,
    accepted INTEGER NOT NULL,
    data TEXT,
    comment TEXT
  )`,
  `CREATE TABLE IF NOT EXISTS tool_calls (
    id TEXT PRIMARY KEY NOT NULL,
    ${OF_A_JOB},
    thread_id TEXT NOT NULL,
    execution_id TEXT NOT NULL,
    tool_name TEXT NOT NULL,
    args TEXT NOT NULL,
    result TEXT,
    status TEXT NOT NULL,
    error TEXT,
    timestamp INTEGER NOT NULL
  )`,
  `CREATE TABLE IF NOT EXISTS usage_records (
    id TEXT PRIMARY KEY NOT NULL,
    ${OF_A_JOB},
    thread_id TEXT NOT NULL,
    provider TEXT NOT NULL,
    model TEXT NOT NULL,
    prompt_tokens INTEGER NOT NULL,
    completion_tokens INTEGER NOT NULL,
    total_tokens INTEGER NOT NULL,
    cached_tokens INTEGER NOT NULL,
    reasoning_tokens INTEGER NOT NULL,
    estimated_cost REAL NOT NULL,
    finish_reason TEXT NOT NULL,
    timestamp INTEGER NOT NULL
  )`,
  `CREATE TABLE IF NOT EXISTS reasoning_traces (
    id TEXT PRIMARY KEY NOT NULL,
    ${OF_A_JOB},
    thread_id TEXT NOT NULL,
    execution_id TEXT NOT NULL,
    content TEXT NOT NULL,
    signature TEXT,
    duration REAL,
    timestamp INTEGER NOT NULL
  )`,
  `CREATE TABLE IF NOT EXISTS citations (
    id TEXT PRIMARY KEY NOT NULL,
    ${OF_A_JOB},
    thread_id TEXT NOT NULL,
    execution_id TEXT NOT NULL,
    source_type TEXT NOT NULL,
    title TEXT NOT NULL,
    url TEXT,
    filename TEXT,
    mime_type TEXT,
    timestamp INTEGER NOT NULL
  )`,
  ...["tool_calls", "usage_records", "reasoning_traces", "citations"].flatMap((table) => [
    `CREATE INDEX IF NOT EXISTS idx_${table}_thread ON ${table}(thread_id, timestamp)`,
    `CREATE INDEX IF NOT EXISTS idx_${table}_job ON ${table}(job_id)`,
  ]),
];

/** Leaves tables as they are that exist already. */
export function createJobTables(connection: QueryConnection): void {
  // IF NOT EXISTS goes by the name alone. A column added to one of the statements doesn't reach a
  // table that exists already, and an index on a column that such a table lacks makes the whole
  // call fail.
  try {
    // One by one, without a transaction of its own: if the fifth statement fails, the first four
    // have taken effect, unless the caller rolls them back. Another call skips what is there by
    // then.
    for (const statement of STATEMENTS) connection.raw.exec(statement);
  } catch (error) {
    console.error("[SQLiteJobStore] Failed to create table", messageOf(error));
    // The same error goes on to the caller, who can still tell by its class or code what went
    // wrong, which the text in the log doesn't allow.
    throw error;
  }
}
