/*
 * Builds the tables of the agents' memory: conversations with their messages, runs with their
 * steps, and beside them memory records, summaries, command artifacts, message parts and
 * snapshots. Later versions add columns and indexes to the tables of version 1. The last one also
 * reads data: it works out from the runs which conversations were deleted or cleared before such a
 * list was kept. It needs the tables of version 1 for that, so the order of the list matters.
 */
import type { SchemaMigration } from "../../migration/schema-migration.ts";
import { addMissingColumns } from "../../migration/table-changes.ts";
import { STEP_FIGURES } from "./step-figures.ts";

const createAgentMemoryTables: SchemaMigration = {
  version: 1,
  name: "create_agent_memory_tables",
  isTransactional: true,
  up(connection) {
    // The times here are text, unlike the integers in `memory_snapshots` and `forgotten_threads`.
    // They sort and compare rightly only while all writers use the same ISO format and time zone,
    // on which the search for cleared conversations in version 9 relies.
    connection.run(`
      CREATE TABLE IF NOT EXISTS agent_threads (
        id TEXT PRIMARY KEY,
        creator_agent_id TEXT NOT NULL,
        vault_id TEXT NOT NULL,
        title TEXT NOT NULL DEFAULT '',
        status TEXT NOT NULL DEFAULT 'active',
        scope_lock TEXT,
        created_at TEXT NOT NULL,
        updated_at TEXT NOT NULL,
        metadata TEXT NOT NULL DEFAULT '{}'
      )`);
    connection.run("CREATE INDEX IF NOT EXISTS idx_agent_threads_vault ON agent_threads(vault_id)");
    connection.run(
      "CREATE INDEX IF NOT EXISTS idx_agent_threads_vault_status ON agent_threads(vault_id, status)",
    );
    // The reference has no cascade: where foreign keys are enforced, a conversation can be deleted
    // only after its messages. The same holds for its summaries, command artifacts and message
    // parts.
    connection.run(`
      CREATE TABLE IF NOT EXISTS agent_messages (
        id TEXT PRIMARY KEY,
        thread_id TEXT NOT NULL REFERENCES agent_threads(id),
        role TEXT NOT NULL,
        content TEXT NOT NULL,
        step_index INTEGER NOT NULL DEFAULT 0,
        token_count INTEGER,
        created_at TEXT NOT NULL
      )`);
    connection.run("CREATE INDEX IF NOT EXISTS idx_agent_messages_thread ON agent_messages(thread_id)");
    connection.run(
      "CREATE INDEX IF NOT EXISTS idx_agent_messages_thread_created ON agent_messages(thread_id, created_at)",
    );
    connection.run(`
      CREATE TABLE IF NOT EXISTS memory_records (
        id TEXT PRIMARY KEY,
        vault_id TEXT NOT NULL,
        category TEXT NOT NULL,
        content TEXT NOT NULL,
        structured TEXT,
        confidence REAL NOT NULL DEFAULT 1.0,
        source TEXT NOT NULL,
        created_at TEXT NOT NULL,
        updated_at TEXT NOT NULL,
        expires_at TEXT
      )`);
    connection.run(
      "CREATE INDEX IF NOT EXISTS idx_memory_records_vault_category ON memory_records(vault_id, category)",
    );
    // `thread_id` refers to no table, so a run can outlast its conversation. Version 9 depends on
    // this to find deleted ones. `outcome` and `completed_at` may be NULL, for a run that has not
    // ended.
    connection.run(`
      CREATE TABLE IF NOT EXISTS agent_runs (
        run_id TEXT PRIMARY KEY,
        agent_id TEXT NOT NULL,
        thread_id TEXT NOT NULL,
        vault_id TEXT NOT NULL,
        outcome TEXT,
        budget_config TEXT NOT NULL,
        started_at TEXT NOT NULL,
        completed_at TEXT,
        total_steps INTEGER NOT NULL DEFAULT 0,
        total_usage TEXT,
        total_cost REAL NOT NULL DEFAULT 0
      )`);
    connection.run("CREATE INDEX IF NOT EXISTS idx_agent_runs_thread ON agent_runs(thread_id)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_agent_runs_agent ON agent_runs(agent_id)");
    // A step number occurs once in a run. Without a cascade, the steps must be deleted before
    // their run where foreign keys are enforced.
    connection.run(`
      CREATE TABLE IF NOT EXISTS agent_steps (
        run_id TEXT NOT NULL REFERENCES agent_runs(run_id),
        step_number INTEGER NOT NULL,
        timestamp TEXT NOT NULL,
        model_request TEXT NOT NULL,
        model_response TEXT NOT NULL,
        approvals TEXT,
        tool_results TEXT,
        commit_status TEXT NOT NULL DEFAULT 'committed',
        PRIMARY KEY (run_id, step_number)
      )`);
    connection.run("CREATE INDEX IF NOT EXISTS idx_agent_steps_run ON agent_steps(run_id)");
  },
};

const createSummaryCheckpoints: SchemaMigration = {
  version: 2,
  name: "create_summary_checkpoints",
  isTransactional: true,
  up(connection) {
    // `summary` and `completed_at` may be NULL, because a checkpoint starts as pending, before
    // there is a text.
    connection.run(`
      CREATE TABLE IF NOT EXISTS agent_thread_summary_checkpoints (
        id TEXT PRIMARY KEY,
        thread_id TEXT NOT NULL REFERENCES agent_threads(id),
        status TEXT NOT NULL DEFAULT 'pending',
        covered_start_message_id TEXT NOT NULL,
        covered_start_created_at TEXT NOT NULL,
        covered_end_message_id TEXT NOT NULL,
        covered_end_created_at TEXT NOT NULL,
        covered_message_count INTEGER NOT NULL,
        range_hash TEXT NOT NULL,
        summary TEXT,
        token_count INTEGER NOT NULL DEFAULT 0,
        generator TEXT NOT NULL,
        generator_metadata TEXT NOT NULL DEFAULT '{}',
        failure_reason TEXT,
        superseded_by TEXT,
        created_at TEXT NOT NULL,
        updated_at TEXT NOT NULL,
        completed_at TEXT
      )`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_thread_summary_checkpoints_thread_status
      ON agent_thread_summary_checkpoints(thread_id, status)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_thread_summary_checkpoints_thread_end
      ON agent_thread_summary_checkpoints(thread_id, covered_end_created_at)`);
    // Holds for every status, so a failed checkpoint still occupies its range: another attempt at
    // the same messages has to reuse or remove that row, as a second insert is refused.
    connection.run(`
      CREATE UNIQUE INDEX IF NOT EXISTS idx_agent_thread_summary_checkpoints_thread_range_hash
      ON agent_thread_summary_checkpoints(thread_id, range_hash)`);
  },
};

const createCommandArtifacts: SchemaMigration = {
  version: 3,
  name: "create_command_artifacts",
  isTransactional: true,
  up(connection) {
    connection.run(`
      CREATE TABLE IF NOT EXISTS agent_command_artifacts (
        id TEXT PRIMARY KEY,
        thread_id TEXT NOT NULL REFERENCES agent_threads(id),
        command TEXT NOT NULL,
        status TEXT NOT NULL,
        invocation_id TEXT,
        run_id TEXT,
        checkpoint_id TEXT,
        covered_start_message_id TEXT,
        covered_end_message_id TEXT,
        covered_message_count INTEGER,
        range_hash TEXT,
        summary TEXT,
        warnings TEXT NOT NULL DEFAULT '[]',
        failure_reason TEXT,
        metadata TEXT NOT NULL DEFAULT '{}',
        created_at TEXT NOT NULL,
        updated_at TEXT NOT NULL,
        completed_at TEXT
      )`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_command_artifacts_thread_created
      ON agent_command_artifacts(thread_id, created_at)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_command_artifacts_thread_command_status
      ON agent_command_artifacts(thread_id, command, status)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_command_artifacts_invocation
      ON agent_command_artifacts(invocation_id)`);
    // Allows one compaction at a time in a conversation. A queued one blocks a running one and the
    // other way round, but the same row may pass from queued to running. With any other status it
    // leaves the index and makes room for the next.
    connection.run(`
      CREATE UNIQUE INDEX IF NOT EXISTS idx_agent_command_artifacts_active_compact
      ON agent_command_artifacts(thread_id, command)
      WHERE command = 'compact' AND status IN ('queued', 'running')`);
  },
};

const createMessageParts: SchemaMigration = {
  version: 4,
  name: "create_message_parts",
  isTransactional: true,
  up(connection) {
    connection.run(`
      CREATE TABLE IF NOT EXISTS agent_message_parts (
        id TEXT PRIMARY KEY,
        thread_id TEXT NOT NULL REFERENCES agent_threads(id),
        execution_id TEXT NOT NULL,
        seq INTEGER NOT NULL,
        kind TEXT NOT NULL,
        tool_call_id TEXT,
        payload TEXT NOT NULL,
        created_at TEXT NOT NULL
      )`);
    // Yields the parts of one execution already ordered by `seq`. It is not unique, so the
    // database does not refuse a repeated `seq`; the writer has to number the parts.
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_message_parts_thread_exec_seq
      ON agent_message_parts(thread_id, execution_id, seq)`);
  },
};

const addMessageExecutionFields: SchemaMigration = {
  version: 5,
  name: "add_message_execution_fields",
  isTransactional: true,
  up(connection) {
    // None of the columns has NOT NULL or a default, so messages from before hold NULL there and
    // readers must expect it.
    addMissingColumns(connection, "agent_messages", [
      "execution_id TEXT",
      "ir TEXT",
      "prompt_projection TEXT",
    ]);
  },
};

const createMemorySnapshots: SchemaMigration = {
  version: 6,
  name: "create_memory_snapshots",
  isTransactional: true,
  up(connection) {
    // Only the messages are required; working memory and thread metadata may be absent from a
    // snapshot.
    connection.run(`
      CREATE TABLE IF NOT EXISTS memory_snapshots (
        id TEXT PRIMARY KEY,
        agent_id TEXT NOT NULL,
        name TEXT NOT NULL,
        description TEXT,
        created_at INTEGER NOT NULL,
        messages_blob BLOB NOT NULL,
        working_memory_blob BLOB,
        thread_metadata_blob BLOB,
        thread_count INTEGER NOT NULL DEFAULT 0,
        message_count INTEGER NOT NULL DEFAULT 0,
        total_tokens INTEGER,
        size_bytes INTEGER NOT NULL DEFAULT 0,
        tags TEXT
      )`);
    connection.run("CREATE INDEX IF NOT EXISTS idx_snapshot_agent_id ON memory_snapshots(agent_id)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_snapshot_created_at ON memory_snapshots(created_at)");
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_snapshot_agent_created
      ON memory_snapshots(agent_id, created_at)`);
  },
};

const addMessageAttachments: SchemaMigration = {
  version: 7,
  name: "add_message_attachments",
  isTransactional: true,
  up(connection) {
    addMissingColumns(connection, "agent_messages", ["attachments TEXT"]);
  },
};

const indexStepFigures: SchemaMigration = {
  version: 8,
  name: "index_step_figures",
  isTransactional: true,
  up(connection) {
    // The order of the properties in `STEP_FIGURES` becomes the order of the index columns.
    const figures = Object.values(STEP_FIGURES).join(", ");
    // `run_id` comes first to find the steps of a run; the other columns are there so that a query
    // can be answered without reading the rows. Databases past this version keep the expressions
    // they were built with, so a change to `STEP_FIGURES` needs a further migration that builds
    // the index anew.
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_steps_figures
      ON agent_steps(run_id, timestamp, commit_status, ${figures})`);
  },
};

// What its runs have left elsewhere goes in small steps, and the application may end before the last one.
const listForgottenThreads: SchemaMigration = {
  version: 9,
  name: "list_forgotten_threads",
  isTransactional: true,
  up(connection) {
    // `forgotten_at` is in milliseconds. The two searches below leave `run_ids` at its empty list.
    connection.run(`
      CREATE TABLE IF NOT EXISTS forgotten_threads (
        thread_id TEXT PRIMARY KEY,
        forgotten_at INTEGER NOT NULL,
        run_ids TEXT NOT NULL DEFAULT '[]'
      )`);
    // Takes conversations with an ended run and no messages, if their own row still exists
    // (cleared) or none of their runs has steps (deleted). One without a row but with steps is
    // left out, as it may come back. The true time is unknown, so the time of the migration is
    // stored, in whole seconds times 1000.
    connection.run(FIND_FORMERLY_FORGOTTEN);
    // Takes conversations whose earliest message is younger than the end of a run. Without
    // messages the minimum is NULL and nothing matches, so this never finds what the search above
    // has found. The time is the start of the last such run, which lies before all messages that
    // remain: 03:00:01.234 keeps its milliseconds through 'subsec', and rounding removes the error
    // of the floating-point product.
    connection.run(FIND_CLEARED_IN_BETWEEN);
  },
};

/**
 * Earlier versions deleted or cleared conversations and left most of what their runs had written. Only the runs still
 * know these conversations. One that was replaced by an earlier state, which keeps its steps, may come back.
 */
const FIND_FORMERLY_FORGOTTEN = `
  INSERT OR IGNORE INTO forgotten_threads (thread_id, forgotten_at)
  SELECT DISTINCT thread_id, unixepoch() * 1000 FROM agent_runs AS run
  WHERE thread_id <> '' AND outcome IS NOT NULL
    AND NOT EXISTS (SELECT 1 FROM agent_messages WHERE thread_id = run.thread_id)
    AND (EXISTS (SELECT 1 FROM agent_threads WHERE id = run.thread_id)
      OR NOT EXISTS (
        SELECT 1 FROM agent_runs AS other JOIN agent_steps USING (run_id) WHERE other.thread_id = run.thread_id))`;

/** They went on afterwards: of what was said before, the steps of the answers are left. */
const FIND_CLEARED_IN_BETWEEN = `
  INSERT OR IGNORE INTO forgotten_threads (thread_id, forgotten_at)
  SELECT thread_id, round(unixepoch(max(started_at), 'subsec') * 1000) FROM agent_runs AS run
  WHERE thread_id <> '' AND outcome IS NOT NULL
    AND completed_at < (SELECT min(created_at) FROM agent_messages WHERE thread_id = run.thread_id)
  GROUP BY thread_id`;

/**
 * Versions rise from 1 to 9 without a gap. A change to an earlier entry does not reach databases
 * that are already past it, so new changes belong in a new entry at the end.
 */
export const memoryMigrations: readonly SchemaMigration[] = [
  createAgentMemoryTables,
  createSummaryCheckpoints,
  createCommandArtifacts,
  createMessageParts,
  addMessageExecutionFields,
  createMemorySnapshots,
  addMessageAttachments,
  indexStepFigures,
  listForgottenThreads,
];
