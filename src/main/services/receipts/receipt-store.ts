/*
 * Stores and reads what runs and single invocations did, in agent_run_receipts and
 * action_invocations. Writes go to a ReceiptWriter as a piece of work with an optional callback
 * for afterwards, while reads use the connection directly through #read. An action can store its
 * receipt before its run ends, with no run_id; saving the run then adopts that row as a step
 * instead of inserting a second one. A run that is saved again with a later start is merged into
 * the stored one. Once a run is written, an event announces it on the bus.
 */
import { AgentRunEventType } from "../../../../shared/agent/agent-run-event-type.ts";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../database/connection/query-connection.ts";
import { messageOf } from "../../libs/message-of.ts";
import {
  type RunRow,
  type StepRow,
  toRunRecord,
  toRunRow,
  toStepReceipt,
  toStepRow,
} from "./receipt-rows.ts";
import { type ReceiptSummary, toReceiptSummary } from "./receipt-summary.ts";
import { type ReceiptDatabase, ReceiptWriter } from "./receipt-writer.ts";
import { Run } from "./run.ts";
import type { RunRecord, StepReceipt } from "./run-record.ts";

/**
 * Says whose run it is and in which vault, without its steps being read.
 */
export interface RunHeader {
  readonly runId: string;
  readonly vaultId: string;
  readonly actor: RunRecord["actor"];
}

/**
 * The given fields all have to match; an absent one doesn't filter. Runs that start exactly at
 * since are included.
 */
export interface ReceiptQuery {
  readonly actorId?: string;
  readonly status?: string;
  /** Epoch milliseconds. */
  readonly since?: number;
  /** Runs come with all their steps: whoever does not need all of them says so here. */
  readonly limit?: number;
}

/**
 * Each name is both a column and a property of RunRow, since the parameters are made from this
 * same text.
 */
const RUN_COLUMNS = `run_id, vault_id, actor_id, actor_type, surface, status, cost_usd, duration_ms, step_count,
  started_at, completed_at, inputs, changes, compensation_outcome, quality_score, quality_grade, trajectory_match,
  eval_spec_id, agent_version, prompt_version, toolset_version, release_sha`;
/**
 * Adopting a row overwrites these columns. Those that STEP_COLUMNS adds, such as byte_count and
 * target_path, stay as the early receipt wrote them. Moved in here, they would be set to null by a
 * run's step that doesn't know them.
 */
const CALL_COLUMNS = `run_id, step_index, action_id, actor_id, inputs, outputs, cost_usd, duration_ms, commit_status,
  gate, error_type, surface, vault_id, invocation_id, run_execution_id, policy_decisions, hitl_outcome,
  cost_preview_outcome, started_at, completed_at`;
const STEP_COLUMNS = `${CALL_COLUMNS}, byte_count, content_hash_prefix, target_path, stale_content, caller_name`;
/**
 * parametersFor is declared at the end of the module. It can be called here only because function
 * declarations are hoisted; as a const it would throw on import.
 */
const INSERT_RUN = `INSERT INTO agent_run_receipts (${RUN_COLUMNS}) VALUES (${parametersFor(RUN_COLUMNS)})`;
/**
 * Sets every column, so a null in the row erases what was stored. It needs the merged record, not
 * just the new attempt.
 */
const UPDATE_RUN = `UPDATE agent_run_receipts SET (${RUN_COLUMNS}) = (${parametersFor(RUN_COLUMNS)})
  WHERE run_id = @run_id`;
const INSERT_STEP = `INSERT INTO action_invocations (${STEP_COLUMNS}) VALUES (${parametersFor(STEP_COLUMNS)})`;
// An action that changes something or hands out files has left its receipt before its run ends. It becomes the run's step.
const ADOPT_STEP = `UPDATE action_invocations SET (${CALL_COLUMNS}) = (${parametersFor(CALL_COLUMNS)})
  WHERE run_id IS NULL AND invocation_id = @invocation_id`;
// What is known of a run that was cut off names no invocations.
const ADOPT_STEP_OF_CUT_OFF_RUN = `UPDATE action_invocations SET run_id = @run_id, step_index = @step_index, cost_usd = @cost_usd
  WHERE @invocation_id IS NULL AND @error_type IS NULL AND rowid = (
    SELECT min(rowid) FROM action_invocations
    WHERE run_execution_id = @run_id AND run_id IS NULL AND action_id = @action_id)`;

/**
 * These fields travel with the event as refs, each only where the record has it.
 */
const REF_FIELDS = [
  "runMode",
  "threadId",
  "agentVersion",
  "promptVersion",
  "toolsetVersion",
  "releaseSha",
] as const satisfies readonly (keyof RunRecord)[];

/** Keeps for good what runs and single invocations did, but for old upkeep. Nothing is changed afterwards. */
export class ReceiptStore {
  /**
   * Asked for its connection at each read, so that the store itself holds on to none.
   */
  readonly #database: ReceiptDatabase;
  readonly #eventBus: CentralEventBus | undefined;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.services.agent.receipts");
  readonly #writer: ReceiptWriter;

  constructor(database: ReceiptDatabase, eventBus?: CentralEventBus) {
    this.#database = database;
    this.#eventBus = eventBus;
    this.#writer = new ReceiptWriter(database, this.#logger);
  }

  /** Stores a run with its steps. A later attempt at the same run adds to it; the same attempt fails. */
  async save(record: RunRecord): Promise<void> {
    // The earlier run is read in the same transaction that writes, and the run and its steps come
    // to stand together or not at all.
    this.#writer.write({
      work: (connection) =>
        connection.transaction(() => {
          const earlier = readRun(connection, record.runId);
          // Only a strictly later start adds to the run. With 1000 stored, 5000 is a new attempt,
          // whereas 1000 again goes to insertRun and fails because the run_id is taken.
          if (earlier && record.startedAt > earlier.started_at) addAttempt(connection, earlier, record);
          else insertRun(connection, record);
        }),
      // Tells of this attempt alone: its cost and step count, not the totals that are stored after
      // a merge.
      afterwards: () => this.#announce(record),
    });
  }

  /**
   * Passes no callback to the writer, so its end does not prove that the row is stored. Callers
   * who need that use the durable variant.
   */
  async saveStandaloneInvocation(step: StepReceipt): Promise<void> {
    const row = toStepRow(step, null);
    this.#writer.write({ work: (connection) => void connection.run(INSERT_STEP, row) });
  }

  /** Ends only when the receipt stands in the database, for those who may do nothing without one. */
  saveStandaloneInvocationDurably(step: StepReceipt): Promise<void> {
    // The row is made at once, so later changes to the step can't reach a write that still waits.
    const row = toStepRow(step, null);
    // Resolves when the writer calls back. If write throws at once, the promise is rejected,
    // because that happens inside the executor.
    return new Promise((resolve) => {
      this.#writer.write({
        work: (connection) => void connection.run(INSERT_STEP, row),
        afterwards: resolve,
      });
    });
  }

  /** Writes what still waits. To be called before the databases close. */
  close(): Promise<void> {
    return this.#writer.close();
  }

  async get(runId: string): Promise<Run | undefined> {
    return this.#read((connection) => {
      const row = readRun(connection, runId);
      if (!row) return undefined;
      // Sorted here because toRunRecord keeps the order it is given.
      const steps = connection.all<StepRow>(
        "SELECT * FROM action_invocations WHERE run_id = ? ORDER BY step_index",
        runId,
      );
      return Run.from(toRunRecord(row, steps));
    });
  }

  async getRunHeader(runId: string): Promise<RunHeader | undefined> {
    const row = this.#read((connection) => readRun(connection, runId));
    return (
      row && {
        runId,
        vaultId: row.vault_id,
        actor: { id: row.actor_id, type: row.actor_type as RunRecord["actor"]["type"] },
      }
    );
  }

  /**
   * Picks the step with the lowest index where the invocation has left several.
   */
  async getByInvocationId(
    invocationId: string,
  ): Promise<{ readonly runId: string; readonly step: StepReceipt } | undefined> {
    const found = await this.getAllByInvocationId(invocationId);
    const step = found?.steps[0];
    return found && step && { runId: found.runId, step };
  }

  /** An invocation can have left several steps in its run. */
  async getAllByInvocationId(
    invocationId: string,
  ): Promise<{ readonly runId: string; readonly steps: readonly StepReceipt[] } | undefined> {
    // Rows without a run are left out, as there would be no runId to return with them.
    const rows = this.#read((connection) =>
      connection.all<StepRow>(
        "SELECT * FROM action_invocations WHERE invocation_id = ? AND run_id IS NOT NULL ORDER BY step_index",
        invocationId,
      ),
    );
    // The first row decides the run. Should the id occur in several runs, the steps of the others
    // are dropped, so that the answer never mixes runs.
    const runId = rows[0]?.run_id;
    if (!runId) return undefined;
    return { runId, steps: rows.filter((row) => row.run_id === runId).map(toStepReceipt) };
  }

  async getSummary(runId: string): Promise<ReceiptSummary | undefined> {
    const row = this.#read((connection) => readRun(connection, runId));
    // The steps aren't read, because a summary takes only their stored count.
    return row && toReceiptSummary(toRunRecord(row, []));
  }

  /** The newest runs first. */
  async query({ actorId, status, since, limit }: ReceiptQuery = {}): Promise<Run[]> {
    return this.#read((connection) => {
      let query = connection.compose
        .selectFrom("agent_run_receipts")
        .selectAll()
        .orderBy("started_at", "desc");
      // The filters are compared with undefined and not tested for truth, since 0 is a valid value
      // for both since and limit.
      if (actorId !== undefined) query = query.where("actor_id", "=", actorId);
      if (status !== undefined) query = query.where("status", "=", status);
      if (since !== undefined) query = query.where("started_at", ">=", since);
      if (limit !== undefined) query = query.limit(limit);
      const rows = connection.all<RunRow>(query);
      if (rows.length === 0) return [];
      // Fetches the steps of all runs found in one query. The ids go in as a single JSON array
      // that json_each unfolds, so the statement has one parameter however many runs there are.
      const steps = connection.all<StepRow>(
        "SELECT * FROM action_invocations WHERE run_id IN (SELECT value FROM json_each(?)) ORDER BY step_index",
        JSON.stringify(rows.map((row) => row.run_id)),
      );
      // Grouping keeps the order of the rows, so each run's steps stay sorted by index.
      const stepsByRun = Map.groupBy(steps, (step) => step.run_id);
      return rows.map((row) => Run.from(toRunRecord(row, stepsByRun.get(row.run_id) ?? [])));
    });
  }

  /**
   * The callback has to finish its queries before it returns, or their errors escape the catch.
   * The writer gets to see an error first, but the read isn't repeated and the caller still
   * receives the error.
   */
  #read<Result>(read: (connection: QueryConnection) => Result): Result {
    try {
      return read(this.#database.connect());
    } catch (error) {
      this.#writer.replaceIfDamaged(error);
      throw error;
    }
  }

  #announce(record: RunRecord): void {
    const { runId, vaultId, actor, status, stepCount, cost } = record;
    const known = REF_FIELDS.filter((field) => record[field] !== undefined);
    const refs = Object.fromEntries(known.map((field) => [field, record[field]]));
    // The run is already stored at this point, so a failing publish is logged and must not look
    // like a failed save.
    try {
      this.#eventBus?.publish(
        createBusEvent({
          type: AgentRunEventType.RECEIPT_PERSISTED,
          category: "SYSTEM",
          severity: "info",
          correlationId: runId,
          metadata: { source: "agent" },
          data: {
            receiptId: runId,
            runId,
            vaultId,
            actorId: actor.id,
            status,
            stepCount,
            "kestrune.run.cost_usd": cost,
            "kestrune.run.step_count": stepCount,
            ...(known.length > 0 && { refs }),
          },
        }),
      );
    } catch (error) {
      this.#logger.warn("Failed to publish agent.receipt.persisted", { runId, error: messageOf(error) });
    }
  }
}

function readRun(connection: QueryConnection, runId: string): RunRow | undefined {
  return connection.get<RunRow>("SELECT * FROM agent_run_receipts WHERE run_id = ?", runId);
}

/**
 * Relies on the caller's transaction to take the run's row back when a step fails.
 */
function insertRun(connection: QueryConnection, record: RunRecord): void {
  connection.run(INSERT_RUN, toRunRow(record));
  insertSteps(connection, record, 0);
}

// What a run did before it was tried again, or went on after an answer, has still been done.
function addAttempt(connection: QueryConnection, earlier: RunRow, attempt: RunRecord): void {
  // Read without steps: the earlier ones stay in their table, and only the totals and changes are
  // needed.
  const before = toRunRecord(earlier, []);
  const changes = [...(before.changes ?? []), ...(attempt.changes ?? [])];
  // The attempt is spread last, so its status and start replace the earlier ones, and a third
  // attempt is measured against the start of the second. Costs, durations and step counts are
  // added up instead: 0.02 and 0.02 give 0.04.
  const total: RunRecord = {
    ...before,
    ...attempt,
    cost: before.cost + attempt.cost,
    duration: before.duration + attempt.duration,
    stepCount: before.stepCount + attempt.stepCount,
    changes: changes.length > 0 ? changes : undefined,
  };
  // Takes the highest index and not the number of rows, because indexes can have gaps: after steps
  // 2 and 5 the next is 6, while a count would give 2, which is taken. A run without steps starts
  // at 0.
  const { next } = connection.get<{ next: number }>(
    "SELECT ifnull(max(step_index) + 1, 0) AS next FROM action_invocations WHERE run_id = ?",
    attempt.runId,
  )!;
  connection.run(UPDATE_RUN, toRunRow(total));
  insertSteps(connection, attempt, next);
}

function insertSteps(connection: QueryConnection, { runId, steps }: RunRecord, firstIndex: number): void {
  for (const step of steps) {
    const stepIndex = firstIndex + step.stepIndex;
    const row = toStepRow({ ...step, stepIndex }, runId);
    // some() stops at the first statement that changes a row, so a match by invocation comes
    // before the match by action. The latter takes the oldest loose row of that action in this
    // run. Once adopted, a row has a run_id and no longer matches, so two steps of the same action
    // take two rows in turn.
    const isThere = [ADOPT_STEP, ADOPT_STEP_OF_CUT_OFF_RUN].some(
      (sql) => connection.run(sql, row).changes > 0,
    );
    if (!isThere) connection.run(INSERT_STEP, row);
  }
}

function parametersFor(columns: string): string {
  return columns.replace(/\w+/g, "@$&");
}
