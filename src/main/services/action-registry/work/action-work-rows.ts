/*
 * Translates between database rows and the job and result objects. Columns in snake case become
 * camel case fields, null columns become absent fields, and JSON columns are parsed. Texts that
 * stand for a fixed choice are checked against the constant lists, and an unknown one throws,
 * whereas JSON that can't be parsed is merely dropped.
 */
import { ACTION_SURFACES } from "../../../../../shared/actions/action-capabilities.ts";
import {
  ACTION_WORK_EXECUTION_MODES,
  ACTION_WORK_PERSISTENCE_MODES,
  ACTION_WORK_RESULT_STATUSES,
  ACTION_WORK_SINK_TYPES,
  ACTION_WORK_STATUSES,
  type ActionWorkJob,
  type ActionWorkResult,
} from "./action-work-job.ts";

export interface ActionWorkJobRow {
  readonly job_id: string;
  readonly action_id: string;
  readonly vault_id: string;
  readonly actor_id: string;
  readonly actor_type: string;
  readonly surface: string | null;
  readonly invocation_id: string;
  readonly status: string;
  readonly execution_mode: string;
  readonly persistence_mode: string;
  readonly progress_completed: number;
  readonly progress_total: number;
  readonly progress_message: string | null;
  /**
   * A flag kept as a number; toJob takes exactly 1 as true and anything else as false.
   */
  readonly cancel_requested: number;
  readonly idempotency_key: string | null;
  readonly created_at: number;
  readonly updated_at: number;
  readonly started_at: number | null;
  readonly completed_at: number | null;
  readonly error_type: string | null;
  readonly error_message: string | null;
  readonly result_json: string | null;
  readonly metadata_json: string | null;
}

export interface ActionWorkResultRow {
  readonly result_id: string;
  readonly job_id: string;
  readonly sink_type: string;
  readonly status: string;
  readonly result_ref: string | null;
  readonly payload_json: string | null;
  readonly created_at: number;
}

/**
 * Stored in place of a value that JSON can't express, so the column shows that there was a value,
 * unlike null.
 */
const UNSERIALIZABLE = JSON.stringify({ __unserializable: true });

export function toJob(row: ActionWorkJobRow): ActionWorkJob {
  const { progress_message: message, error_type: type, error_message: errorMessage } = row;
  // Undefined stands for "no value" here. A stored text "null" parses to null, which is kept as a
  // result of null.
  const result = fromJson(row.result_json);
  const metadata = fromJson(row.metadata_json) as ActionWorkJob["metadata"];
  // Spreading false adds no key, so an optional field is left out entirely instead of being
  // present as undefined. The error needs both its type and its message: a row with only one of
  // them gives a job without an error.
  return {
    jobId: row.job_id,
    actionId: row.action_id,
    vaultId: row.vault_id,
    actorId: row.actor_id,
    actorType: row.actor_type,
    ...(row.surface !== null && { surface: known(ACTION_SURFACES, row.surface, "surface") }),
    invocationId: row.invocation_id,
    status: known(ACTION_WORK_STATUSES, row.status, "status"),
    executionMode: known(ACTION_WORK_EXECUTION_MODES, row.execution_mode, "execution mode"),
    persistenceMode: known(ACTION_WORK_PERSISTENCE_MODES, row.persistence_mode, "persistence mode"),
    progress: {
      completed: row.progress_completed,
      total: row.progress_total,
      ...(message !== null && { message }),
    },
    cancelRequested: row.cancel_requested === 1,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    ...(row.started_at !== null && { startedAt: row.started_at }),
    ...(row.completed_at !== null && { completedAt: row.completed_at }),
    ...(type !== null && errorMessage !== null && { error: { type, message: errorMessage } }),
    ...(result !== undefined && { result }),
    ...(metadata !== undefined && { metadata }),
    ...(row.idempotency_key !== null && { idempotencyKey: row.idempotency_key }),
  };
}

export function toResult(row: ActionWorkResultRow): ActionWorkResult {
  const payload = fromJson(row.payload_json);
  return {
    resultId: row.result_id,
    jobId: row.job_id,
    sinkType: known(ACTION_WORK_SINK_TYPES, row.sink_type, "result sink type"),
    status: known(ACTION_WORK_RESULT_STATUSES, row.status, "result status"),
    createdAt: row.created_at,
    ...(row.result_ref !== null && { ref: row.result_ref }),
    ...(payload !== undefined && { payload }),
  };
}

/**
 * Undefined becomes a null column, which fromJson turns back into undefined. Null becomes the text
 * "null" and so survives the round trip. Cyclic objects and bigints make JSON.stringify throw and
 * end up as the marker.
 */
export function toJson(value: unknown): string | null {
  if (value === undefined) return null;
  try {
    // Functions and symbols have no text at all.
    return JSON.stringify(value) ?? UNSERIALIZABLE;
  } catch {
    return UNSERIALIZABLE;
  }
}

// A damaged text takes nothing else of its row away.
function fromJson(text: string | null): unknown {
  if (text === null) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    // The same answer as for a null column, so the callers leave the field out.
    return undefined;
  }
}

/**
 * Returns the matching member of the list, which gives the narrow type without a cast.
 */
function known<Value extends string>(values: readonly Value[], value: string, what: string): Value {
  const found = values.find((each) => each === value);
  // Fails the conversion of the whole row: a status of "paused" throws, and toJob gives no job at
  // all.
  if (!found) throw new Error(`Invalid action-work ${what} '${value}' in persisted row`);
  return found;
}
