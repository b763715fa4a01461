/*
 * Builds the schema of the receipts database in numbered steps, which the list at the end puts in
 * order. Runs and their steps come first; version 4 then moves the steps into action_invocations,
 * where a row can exist without a run, and later versions extend that table or add tables for jobs
 * and attachments. Statements that create something use IF NOT EXISTS, and columns go through
 * addMissingColumns, so a step can meet a database that already has part of its result. Two helper
 * functions serve both the early versions and the reversal of version 4, so an edit to them
 * affects both directions.
 */
import type { QueryConnection } from "../../connection/query-connection.ts";
import type { SchemaMigration } from "../../migration/schema-migration.ts";
import { addMissingColumns, finishInterruptedRebuild, hasTable } from "../../migration/table-changes.ts";
import { INPUT_THREAD_ID, TELLS_OF_RUNS } from "./receipts-of-threads.ts";

const createRunReceipts: SchemaMigration = {
  version: 1,
  name: "create_run_receipts",
  isTransactional: true,
  up(connection) {
    // The totals start at 0 and completed_at may be null, so a receipt can be stored before its
    // run has ended.
    connection.run(`
      CREATE TABLE IF NOT EXISTS agent_run_receipts (
        run_id TEXT PRIMARY KEY,
        vault_id TEXT NOT NULL,
        actor_id TEXT NOT NULL,
        actor_type TEXT NOT NULL,
        surface TEXT,
        status TEXT NOT NULL,
        cost_usd REAL NOT NULL DEFAULT 0,
        duration_ms INTEGER NOT NULL DEFAULT 0,
        step_count INTEGER NOT NULL DEFAULT 0,
        started_at INTEGER NOT NULL,
        completed_at INTEGER,
        inputs TEXT,
        changes TEXT,
        compensation_outcome TEXT
      )`);
    connection.run("CREATE INDEX IF NOT EXISTS idx_agent_run_receipts_vault ON agent_run_receipts(vault_id)");
    connection.run("CREATE INDEX IF NOT EXISTS idx_agent_run_receipts_actor ON agent_run_receipts(actor_id)");
    connection.run(
      "CREATE INDEX IF NOT EXISTS idx_agent_run_receipts_started ON agent_run_receipts(started_at)",
    );
    connection.run("CREATE INDEX IF NOT EXISTS idx_agent_run_receipts_status ON agent_run_receipts(status)");
    // Kept in a function of its own because the reversal of version 4 needs the same table again.
    createReceiptSteps(connection);
  },
};

/**
 * Creates the steps table as version 1 knows it; the fields of version 3 come from
 * addInvocationFields, which has to run afterwards. The primary key lets two runs each have a step
 * 0, but not one run twice. The NOT NULL on run_id is what version 4 gives up.
 */
function createReceiptSteps(connection: QueryConnection): void {
  connection.run(`
    CREATE TABLE IF NOT EXISTS agent_run_receipt_steps (
      run_id TEXT NOT NULL REFERENCES agent_run_receipts(run_id),
      step_index INTEGER NOT NULL,
      action_id TEXT NOT NULL,
      actor_id TEXT,
      inputs TEXT,
      outputs TEXT,
      cost_usd REAL,
      duration_ms INTEGER,
      commit_status TEXT NOT NULL,
      PRIMARY KEY (run_id, step_index)
    )`);
  connection.run(
    "CREATE INDEX IF NOT EXISTS idx_agent_run_receipt_steps_run ON agent_run_receipt_steps(run_id)",
  );
}

const addReceiptEvalFields: SchemaMigration = {
  version: 2,
  name: "add_receipt_eval_fields",
  isTransactional: true,
  up(connection) {
    // These columns have neither NOT NULL nor a default, so receipts that were there before read
    // as null. SQLite would refuse to add a NOT NULL column without a default.
    addMissingColumns(connection, "agent_run_receipts", [
      "quality_score REAL",
      "quality_grade TEXT",
      "trajectory_match INTEGER",
      "eval_spec_id TEXT",
      "agent_version TEXT",
      "prompt_version TEXT",
      "toolset_version TEXT",
      "release_sha TEXT",
    ]);
  },
};

const addInvocationReceiptFields: SchemaMigration = {
  version: 3,
  name: "add_invocation_receipt_fields",
  isTransactional: true,
  up: addInvocationFields,
};

/**
 * Runs as version 3 and again when version 4 is reversed, there on a table that createReceiptSteps
 * has just made. It needs that table to exist.
 */
function addInvocationFields(connection: QueryConnection): void {
  addMissingColumns(connection, "agent_run_receipt_steps", [
    "gate TEXT",
    "error_type TEXT",
    "surface TEXT",
    "vault_id TEXT",
    "invocation_id TEXT",
    "run_execution_id TEXT",
    "policy_decisions TEXT",
    "hitl_outcome TEXT",
    "cost_preview_outcome TEXT",
    "started_at INTEGER",
    "completed_at INTEGER",
  ]);
  // Rows without an invocation are left out of the index. A lookup such as invocation_id = ? can
  // still use it, because an equal value cannot be null.
  connection.run(`
    CREATE INDEX IF NOT EXISTS idx_agent_run_receipt_steps_invocation
    ON agent_run_receipt_steps(invocation_id) WHERE invocation_id IS NOT NULL`);
  // Gathers statistics from which SQLite's planner chooses between the table's indexes.
  connection.run("ANALYZE agent_run_receipt_steps");
}

/**
 * The twenty columns that both step tables have at version 4. Naming them on both sides of a copy
 * matches values by name and not by position. Columns of later versions, such as byte_count, must
 * stay out: the old table lacks them and the copy would fail.
 */
const STEP_COLUMNS = `run_id, step_index, action_id, actor_id, inputs, outputs, cost_usd, duration_ms, commit_status,
  gate, error_type, surface, vault_id, invocation_id, run_execution_id, policy_decisions, hitl_outcome,
  cost_preview_outcome, started_at, completed_at`;

/**
 * Lets a receipt exist without a run. The column is not altered in place: a new table with a
 * nullable run_id is created, the rows are copied and the old table is dropped.
 */
const relaxInvocationRunId: SchemaMigration = {
  version: 4,
  name: "relax_invocation_run_id",
  isTransactional: true,
  up(connection) {
    // An older run may have left its rows in action_invocations_new. They have to be taken up
    // before the next statement, which would otherwise create an empty table under the name that
    // the copy is meant to get.
    finishInterruptedRebuild(connection, "action_invocations");
    // SQLite treats nulls in a key as different from each other, so the primary key does not limit
    // rows without a run: many can have step 0. For those the second rule does the work: step 0 of
    // invocations "a" and "b" can both be stored without a run, but a second step 0 of "a" is
    // refused. Where invocation_id is null as well, neither rule applies.
    connection.run(`
      CREATE TABLE IF NOT EXISTS action_invocations (
        run_id TEXT REFERENCES agent_run_receipts(run_id),
        step_index INTEGER NOT NULL,
        action_id TEXT NOT NULL,
        actor_id TEXT,
        inputs TEXT,
        outputs TEXT,
        cost_usd REAL,
        duration_ms INTEGER,
        commit_status TEXT NOT NULL,
        gate TEXT,
        error_type TEXT,
        surface TEXT,
        vault_id TEXT,
        invocation_id TEXT,
        run_execution_id TEXT,
        policy_decisions TEXT,
        hitl_outcome TEXT,
        cost_preview_outcome TEXT,
        started_at INTEGER,
        completed_at INTEGER,
        PRIMARY KEY (run_id, step_index),
        UNIQUE (invocation_id, step_index)
      )`);
    // The old table is missing where an earlier run had already dropped it. Its rows are then in
    // the new table and there is nothing to move.
    if (hasTable(connection, "agent_run_receipt_steps")) moveStepsToInvocations(connection);
    // The indexes come after the copy, so they are built once over the finished rows and not kept
    // up to date during the insert.
    connection.run("CREATE INDEX IF NOT EXISTS idx_action_invocations_run ON action_invocations(run_id)");
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_action_invocations_invocation
      ON action_invocations(invocation_id) WHERE invocation_id IS NOT NULL`);
  },
  /** Refuses where an invocation outside any run would be lost. */
  down(connection) {
    // The check, the copy and the drop succeed or fail together, so an error on the way leaves
    // action_invocations as it was.
    connection.transaction(() => {
      const { count } = connection.get<{ count: number }>(
        "SELECT count(*) AS count FROM action_invocations WHERE run_id IS NULL",
      )!;
      // The old table's run_id is NOT NULL and could not take these rows. The error comes before
      // anything is changed, so the caller can deal with the rows and try again.
      if (count > 0) {
        throw new Error(
          `[Migration agent-receipts/004] down: refusing to reverse — ${count} row(s) in action_invocations have ` +
            "run_id IS NULL and would be lost when re-tightening the FK to NOT NULL.",
        );
      }
      // Both helpers must run before the copy, since STEP_COLUMNS names fields from version 1 and
      // from version 3.
      createReceiptSteps(connection);
      addInvocationFields(connection);
      // A plain INSERT, without OR IGNORE: a row that does not fit stops the reversal instead of
      // vanishing with the dropped table. Repeated keys cannot occur, because both tables have the
      // same primary key and null runs were ruled out above.
      connection.run(`
        INSERT INTO agent_run_receipt_steps (${STEP_COLUMNS}) SELECT ${STEP_COLUMNS} FROM action_invocations`);
      connection.run("DROP TABLE action_invocations");
    });
  },
};

/**
 * Clears repeated ids, copies, then drops, and the order matters. Say runs "first" and "retry"
 * both recorded step 0 of invocation "same", at rowids 1 and 2. Row 1 finds a later match and
 * loses its id; row 2 finds none and keeps it. Both then fit the unique rule, since nulls do not
 * collide. Without the update, OR IGNORE would silently skip one of them and the drop would lose
 * it. Rows that had no invocation are untouched, because null never equals null.
 */
function moveStepsToInvocations(connection: QueryConnection): void {
  // A retried run may have recorded the same step of an invocation again. Only the latest record can keep the id.
  connection.run(`
    UPDATE agent_run_receipt_steps AS step SET invocation_id = NULL
    WHERE EXISTS (
      SELECT 1 FROM agent_run_receipt_steps AS later
      WHERE later.invocation_id = step.invocation_id AND later.step_index = step.step_index
        AND later.rowid > step.rowid
    )`);
  // What is already there was copied by an older run that was stopped before it dropped the old table.
  connection.run(`
    INSERT OR IGNORE INTO action_invocations (${STEP_COLUMNS})
    SELECT ${STEP_COLUMNS} FROM agent_run_receipt_steps`);
  // Has to come last, as the copy reads from this table. Its indexes go with it.
  connection.run("DROP TABLE agent_run_receipt_steps");
}

const addResolutionAuditFields: SchemaMigration = {
  version: 5,
  name: "add_resolution_audit_fields",
  isTransactional: true,
  up(connection) {
    // Extends the table that version 4 created, so it cannot run earlier. Receipts from before
    // have null in these columns.
    addMissingColumns(connection, "action_invocations", [
      "byte_count INTEGER",
      "content_hash_prefix TEXT",
      "target_path TEXT",
      "stale_content INTEGER",
    ]);
  },
};

const createActionWorkStore: SchemaMigration = {
  version: 6,
  name: "create_action_work_store",
  isTransactional: true,
  up(connection) {
    // The invocation is required but is no foreign key, so a job can be stored whether or not a
    // receipt of that invocation exists. Both progress numbers start at 0, so a reader that works
    // out a share has to expect a total of 0.
    connection.run(`
      CREATE TABLE IF NOT EXISTS action_work_jobs (
        job_id TEXT PRIMARY KEY,
        action_id TEXT NOT NULL,
        vault_id TEXT NOT NULL,
        actor_id TEXT NOT NULL,
        actor_type TEXT NOT NULL,
        surface TEXT,
        invocation_id TEXT NOT NULL,
        status TEXT NOT NULL,
        execution_mode TEXT NOT NULL,
        persistence_mode TEXT NOT NULL,
        progress_completed INTEGER NOT NULL DEFAULT 0,
        progress_total INTEGER NOT NULL DEFAULT 0,
        progress_message TEXT,
        cancel_requested INTEGER NOT NULL DEFAULT 0,
        idempotency_key TEXT,
        created_at INTEGER NOT NULL,
        updated_at INTEGER NOT NULL,
        started_at INTEGER,
        completed_at INTEGER,
        error_type TEXT,
        error_message TEXT,
        result_json TEXT,
        metadata_json TEXT
      )`);
    // job_id is not unique here, so one job can have several results. The reference has no ON
    // DELETE action: where foreign keys are enforced, the job must be inserted before its results
    // and cannot be deleted while they remain.
    connection.run(`
      CREATE TABLE IF NOT EXISTS action_work_results (
        result_id TEXT PRIMARY KEY,
        job_id TEXT NOT NULL REFERENCES action_work_jobs(job_id),
        sink_type TEXT NOT NULL,
        status TEXT NOT NULL,
        result_ref TEXT,
        payload_json TEXT,
        created_at INTEGER NOT NULL
      )`);
    connection.run("CREATE INDEX IF NOT EXISTS idx_action_work_jobs_vault ON action_work_jobs(vault_id)");
    // The column compared for equality comes first and the time last, so one vault's jobs are read
    // in order of creation without sorting. The indexes with action_id and status below follow the
    // same pattern for narrower lists.
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_action_work_jobs_vault_created ON action_work_jobs(vault_id, created_at)`);
    connection.run("CREATE INDEX IF NOT EXISTS idx_action_work_jobs_action ON action_work_jobs(action_id)");
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_action_work_jobs_vault_action_created
      ON action_work_jobs(vault_id, action_id, created_at)`);
    connection.run("CREATE INDEX IF NOT EXISTS idx_action_work_jobs_status ON action_work_jobs(status)");
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_action_work_jobs_vault_status_created
      ON action_work_jobs(vault_id, status, created_at)`);
    connection.run(
      "CREATE INDEX IF NOT EXISTS idx_action_work_jobs_invocation ON action_work_jobs(invocation_id)",
    );
    connection.run("CREATE INDEX IF NOT EXISTS idx_action_work_results_job ON action_work_results(job_id)");
  },
};

const uniqueInvocationStep: SchemaMigration = {
  version: 7,
  name: "unique_invocation_step",
  isTransactional: true,
  up(connection) {
    // Building a unique index fails if repeated pairs are already stored; version 4 cleared such
    // ids before its copy. Rows without an invocation stay outside the rule, so any number of them
    // may share a step_index.
    connection.run(`
      CREATE UNIQUE INDEX IF NOT EXISTS ux_action_invocations_invocation_step
      ON action_invocations(invocation_id, step_index) WHERE invocation_id IS NOT NULL`);
  },
};

const createAttachmentLedgers: SchemaMigration = {
  version: 8,
  name: "create_attachment_ledgers",
  isTransactional: true,
  up(connection) {
    // expires_at and revoked_at may be null, so the end of a grant can be recorded as a time in
    // its row, which keeps the grant readable afterwards.
    connection.run(`
      CREATE TABLE IF NOT EXISTS agent_attachment_grants (
        grant_id TEXT PRIMARY KEY,
        vault_id TEXT NOT NULL,
        thread_id TEXT NOT NULL,
        project_id TEXT,
        actor_id TEXT NOT NULL,
        actor_type TEXT NOT NULL,
        source_kind TEXT NOT NULL,
        source_ref_hash TEXT NOT NULL,
        scope_lock_hash TEXT NOT NULL,
        scope_status TEXT NOT NULL,
        scope_reason TEXT NOT NULL,
        scope_boundary_dimensions_json TEXT NOT NULL,
        workspace_id TEXT,
        allowed_ops_json TEXT NOT NULL,
        custody_tier TEXT NOT NULL,
        runtime_backend TEXT NOT NULL,
        provider_kind TEXT,
        external_runtime_instance_id TEXT,
        model_id TEXT,
        destination TEXT NOT NULL,
        consent_version TEXT,
        consent_id TEXT,
        created_at INTEGER NOT NULL,
        expires_at INTEGER,
        revoked_at INTEGER
      )`);
    // grant_id and action_invocation_id are nullable text without foreign keys. An event can
    // therefore be recorded without a grant, and deleting a grant neither fails because of its
    // receipts nor removes them.
    connection.run(`
      CREATE TABLE IF NOT EXISTS agent_attachment_receipts (
        receipt_id TEXT PRIMARY KEY,
        event_type TEXT NOT NULL,
        attachment_id TEXT NOT NULL,
        grant_id TEXT,
        workspace_id TEXT,
        vault_id TEXT NOT NULL,
        thread_id TEXT NOT NULL,
        project_id TEXT,
        actor_id TEXT NOT NULL,
        actor_type TEXT NOT NULL,
        source_kind TEXT NOT NULL,
        mime_type TEXT,
        byte_count INTEGER,
        token_estimate INTEGER,
        content_hash_prefix TEXT,
        custody_tier TEXT NOT NULL,
        runtime_backend TEXT NOT NULL,
        provider_kind TEXT,
        external_runtime_instance_id TEXT,
        model_id TEXT,
        destination TEXT NOT NULL,
        consent_version TEXT,
        consent_id TEXT,
        refusal_reason TEXT,
        redaction_json TEXT NOT NULL,
        action_invocation_id TEXT,
        created_at INTEGER NOT NULL
      )`);
    // Helps a search by vault, or by vault and thread in order of time. A search by thread_id
    // alone lacks the leading column, so queries should give the vault too.
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_attachment_grants_thread
      ON agent_attachment_grants(vault_id, thread_id, created_at)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_attachment_grants_source_ref
      ON agent_attachment_grants(source_ref_hash)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_attachment_grants_workspace ON agent_attachment_grants(workspace_id)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_attachment_grants_revoked ON agent_attachment_grants(revoked_at)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_attachment_receipts_thread
      ON agent_attachment_receipts(vault_id, thread_id, created_at)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_attachment_receipts_attachment
      ON agent_attachment_receipts(attachment_id, created_at)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_attachment_receipts_grant
      ON agent_attachment_receipts(grant_id, created_at)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_attachment_receipts_action_invocation
      ON agent_attachment_receipts(action_invocation_id)`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_agent_attachment_receipts_event
      ON agent_attachment_receipts(event_type, created_at)`);
  },
};

// What a conversation's tools did and cost is told without reading what they were given and answered.
const indexInvocationFigures: SchemaMigration = {
  version: 9,
  name: "index_invocation_figures",
  isTransactional: true,
  up(connection) {
    // Holds every column such a query needs, with run_id first to find the run. SQLite can then
    // answer from the index and never open the rows with their long inputs and outputs. A query
    // that asks for one more column loses this.
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_action_invocations_figures
      ON action_invocations(run_id, action_id, cost_usd, duration_ms, error_type, commit_status)`);
  },
};

// What belongs to a conversation is found by its runs, or by its own id where a person has looked at it.
const indexInvocationsOfThreads: SchemaMigration = {
  version: 10,
  name: "index_invocations_of_threads",
  isTransactional: true,
  up(connection) {
    // SQLite uses an index on an expression only where the query contains the same expression,
    // which is why the text comes from a shared constant. Changing that constant does not change
    // an index that exists: IF NOT EXISTS goes by the name and would keep the old one.
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_action_invocations_thread
      ON action_invocations(${INPUT_THREAD_ID}) WHERE ${INPUT_THREAD_ID} IS NOT NULL`);
    // The condition is shared text for the same reason: a query has to repeat it for SQLite to
    // consider this index.
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_action_invocations_telling ON action_invocations(action_id)
      WHERE ${TELLS_OF_RUNS}`);
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_action_invocations_run_execution
      ON action_invocations(run_execution_id) WHERE run_execution_id IS NOT NULL`);
    // Covers only the rows without a run, which version 4 made possible. A query must itself say
    // run_id IS NULL to use it, and then gets one surface in order of start.
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_action_invocations_standalone
      ON action_invocations(surface, started_at) WHERE run_id IS NULL`);
  },
};

// The history lists what agents and programs outside have changed, the latest first.
const addCallerName: SchemaMigration = {
  version: 11,
  name: "add_caller_name",
  isTransactional: true,
  up(connection) {
    addMissingColumns(connection, "action_invocations", ["caller_name TEXT"]);
    // With the action and the vault fixed, entries lie in order of completed_at. The columns after
    // it are carried along so that filters on them need not open the row; caller_name is not among
    // them and is read from the table.
    connection.run(`
      CREATE INDEX IF NOT EXISTS idx_action_invocations_changes
      ON action_invocations(action_id, vault_id, completed_at, started_at, error_type, gate, commit_status, run_id,
        surface, actor_id)`);
  },
};

/**
 * The order is that of the versions, without gaps: index n holds version n + 1. The tests pick
 * version 4 by its position, so a new migration belongs at the end with the next number.
 */
export const agentReceiptsMigrations: readonly SchemaMigration[] = [
  createRunReceipts,
  addReceiptEvalFields,
  addInvocationReceiptFields,
  relaxInvocationRunId,
  addResolutionAuditFields,
  createActionWorkStore,
  uniqueInvocationStep,
  createAttachmentLedgers,
  indexInvocationFigures,
  indexInvocationsOfThreads,
  addCallerName,
];
