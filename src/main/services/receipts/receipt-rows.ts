/*
 * Translates receipts between the records in memory and the flat rows of two tables, one for runs
 * and one for steps. On the way in, undefined becomes null and structured values become JSON text;
 * on the way out, optional fields that are null are left out again, so a record reads back without
 * fields it never had. Inputs and outputs pass through toReceiptText, the other structured cells
 * through toText. A new field needs a place in the row interface, in both directions here, and in
 * the column lists of the store that writes the rows.
 */
import { maskSecrets } from "../../libs/mask-secrets.ts";
import { toReceiptText } from "./receipt-value.ts";
import type { RunRecord, StepReceipt } from "./run-record.ts";

type Cell = string | number | null;

/**
 * A row of action_invocations. The property names must equal the column names, because the store
 * binds them as named parameters. run_id is null while an invocation belongs to no run.
 */
export interface StepRow {
  readonly run_id: string | null;
  readonly step_index: number;
  readonly action_id: string;
  readonly actor_id: string | null;
  readonly inputs: string | null;
  readonly outputs: string | null;
  readonly cost_usd: number | null;
  readonly duration_ms: number | null;
  readonly commit_status: string;
  readonly gate: string | null;
  readonly error_type: string | null;
  readonly surface: string | null;
  readonly vault_id: string | null;
  readonly invocation_id: string | null;
  readonly run_execution_id: string | null;
  /**
   * JSON text, like the two outcomes that follow.
   */
  readonly policy_decisions: string | null;
  readonly hitl_outcome: string | null;
  readonly cost_preview_outcome: string | null;
  readonly started_at: number | null;
  readonly completed_at: number | null;
  readonly byte_count: number | null;
  readonly content_hash_prefix: string | null;
  readonly target_path: string | null;
  /**
   * Holds 0 or 1, or null where the step says nothing about it.
   */
  readonly stale_content: number | null;
  readonly caller_name: string | null;
}

/**
 * A row of agent_run_receipts. After several attempts at a run, cost_usd, duration_ms and
 * step_count are sums, which the store has added up before it comes here.
 */
export interface RunRow {
  readonly run_id: string;
  readonly vault_id: string;
  readonly actor_id: string;
  readonly actor_type: string;
  readonly surface: string | null;
  readonly status: string;
  readonly cost_usd: number;
  readonly duration_ms: number;
  readonly step_count: number;
  readonly started_at: number;
  readonly completed_at: number | null;
  readonly inputs: string | null;
  readonly changes: string | null;
  readonly compensation_outcome: string | null;
  readonly quality_score: number | null;
  readonly quality_grade: string | null;
  readonly trajectory_match: number | null;
  readonly eval_spec_id: string | null;
  readonly agent_version: string | null;
  readonly prompt_version: string | null;
  readonly toolset_version: string | null;
  readonly release_sha: string | null;
}

/**
 * A null runId marks an invocation that stands alone. run_execution_id is filled from the step in
 * either case, and by it the store can later find the loose row for its run.
 */
export function toStepRow(step: StepReceipt, runId: string | null): StepRow {
  return {
    run_id: runId,
    step_index: step.stepIndex,
    action_id: step.actionId,
    actor_id: step.actorId,
    inputs: toReceiptText(step.inputs) ?? null,
    outputs: toReceiptText(step.outputs) ?? null,
    cost_usd: step.cost,
    duration_ms: step.durationMs,
    commit_status: step.commitStatus,
    gate: step.gate ?? null,
    error_type: step.errorType ?? null,
    surface: step.surface ?? null,
    vault_id: step.vaultId ?? null,
    invocation_id: step.invocationId ?? null,
    run_execution_id: step.runExecutionId ?? null,
    policy_decisions: toText(step.policyDecisions),
    hitl_outcome: toText(step.hitlOutcome),
    cost_preview_outcome: toText(step.costPreviewOutcome),
    started_at: step.startedAt ?? null,
    completed_at: step.completedAt ?? null,
    byte_count: step.byteCount ?? null,
    content_hash_prefix: step.contentHashPrefix ?? null,
    target_path: step.targetPath ?? null,
    stale_content: toFlag(step.staleContent),
    caller_name: step.callerName ?? null,
  };
}

/**
 * Required fields fall back to an empty string or 0 where the cell is null, so an unknown cost
 * can't be told from a cost of 0 afterwards.
 */
export function toStepReceipt(row: StepRow): StepReceipt {
  return {
    stepIndex: row.step_index,
    actionId: row.action_id,
    actorId: row.actor_id ?? "",
    cost: row.cost_usd ?? 0,
    durationMs: row.duration_ms ?? 0,
    commitStatus: row.commit_status as StepReceipt["commitStatus"],
    ...onlyPresent({
      inputs: fromText(row.inputs),
      outputs: fromText(row.outputs),
      gate: row.gate,
      errorType: row.error_type,
      surface: row.surface,
      vaultId: row.vault_id,
      invocationId: row.invocation_id,
      runExecutionId: row.run_execution_id,
      policyDecisions: fromText(row.policy_decisions),
      hitlOutcome: fromText(row.hitl_outcome),
      costPreviewOutcome: fromText(row.cost_preview_outcome),
      startedAt: row.started_at,
      completedAt: row.completed_at,
      byteCount: row.byte_count,
      contentHashPrefix: row.content_hash_prefix,
      targetPath: row.target_path,
      staleContent: fromFlag(row.stale_content),
      callerName: row.caller_name,
    }),
  };
}

/**
 * The steps are not in this row; the store writes them separately. step_count is taken from the
 * record as it stands, not counted from its steps.
 */
export function toRunRow(run: RunRecord): RunRow {
  return {
    run_id: run.runId,
    vault_id: run.vaultId,
    actor_id: run.actor.id,
    actor_type: run.actor.type,
    surface: run.surface,
    status: run.status,
    cost_usd: run.cost,
    duration_ms: run.duration,
    step_count: run.stepCount,
    started_at: run.startedAt,
    completed_at: run.completedAt,
    inputs: toReceiptText(run.inputs) ?? null,
    changes: toText(run.changes),
    compensation_outcome: toText(run.compensated),
    quality_score: run.qualityScore ?? null,
    quality_grade: run.qualityGrade ?? null,
    trajectory_match: toFlag(run.trajectoryMatch),
    eval_spec_id: run.evalSpecId ?? null,
    agent_version: run.agentVersion ?? null,
    prompt_version: run.promptVersion ?? null,
    toolset_version: run.toolsetVersion ?? null,
    release_sha: run.releaseSha ?? null,
  };
}

/**
 * Keeps the steps in the order given, so the query has to sort them. An empty list is allowed
 * where only the run's own columns matter, as for summaries and totals.
 */
export function toRunRecord(row: RunRow, steps: readonly StepRow[]): RunRecord {
  return {
    runId: row.run_id,
    actor: { id: row.actor_id, type: row.actor_type as RunRecord["actor"]["type"] },
    surface: row.surface as RunRecord["surface"],
    vaultId: row.vault_id,
    status: row.status as RunRecord["status"],
    cost: row.cost_usd,
    duration: row.duration_ms,
    stepCount: row.step_count,
    startedAt: row.started_at,
    completedAt: row.completed_at,
    steps: steps.map(toStepReceipt),
    ...onlyPresent({
      inputs: fromText(row.inputs),
      changes: fromText(row.changes),
      compensated: fromText(row.compensation_outcome),
      qualityScore: row.quality_score,
      qualityGrade: row.quality_grade,
      trajectoryMatch: fromFlag(row.trajectory_match),
      evalSpecId: row.eval_spec_id,
      agentVersion: row.agent_version,
      promptVersion: row.prompt_version,
      toolsetVersion: row.toolset_version,
      releaseSha: row.release_sha,
    }),
  };
}

/**
 * Compares with null alone, so 0, false and empty texts survive: { staleContent: false, gate: null
 * } becomes { staleContent: false }.
 */
function onlyPresent(fields: Readonly<Record<string, unknown>>): Partial<StepReceipt & RunRecord> {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null));
}

// What people write to an approval is theirs, and can hold anything.
function toText(value: unknown): string | null {
  // The mask runs over the finished JSON text. The cell can be read back only while the masked
  // text is still valid JSON; otherwise fromText gives null. A null value is stored as the text
  // "null", which also reads back as an absent field.
  return value === undefined ? null : maskSecrets(JSON.stringify(value));
}

/** One damaged cell must not hide the rest of a run. */
function fromText(text: string | null): unknown {
  try {
    return text === null ? null : JSON.parse(text);
  } catch {
    // Null makes onlyPresent drop the field, so a damaged cell reads like one that was never
    // filled.
    return null;
  }
}

/**
 * False becomes 0 and undefined becomes null, which keeps "no" apart from "not said".
 */
function toFlag(value: boolean | undefined): number | null {
  return value === undefined ? null : Number(value);
}

/**
 * Only the number 1 is true; 0 and every other value but null give false.
 */
function fromFlag(value: Cell): boolean | null {
  return value === null ? null : value === 1;
}
