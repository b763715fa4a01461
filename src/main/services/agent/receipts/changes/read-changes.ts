import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import { readInThread } from "../../../../database/queries/read-in-thread.ts";
import { stripVaultPrefix, toVaultId } from "../../../../database/vault-names.ts";

/** The receipt of a change that was made, as its row tells it. */
export interface ChangeRow {
  readonly id: number;
  readonly time: number;
  readonly actionId: string;
  readonly actorId: string | null;
  readonly callerName: string | null;
  readonly isFromOutside: 0 | 1;
  readonly runId: string | null;
  readonly inputs: string | null;
  readonly outputs: string | null;
}

export interface ChangeQuery {
  readonly vaultId: string;
  /** Those that change something. */
  readonly actionIds: readonly string[];
  readonly agentIds: readonly string[];
  readonly since?: number | undefined;
}

// Long work is answered before it is done. What has come of it stands with its job.
const OUTCOME = `
  coalesce(
    (SELECT json_object('augmentedBlocks', json(coalesce(
        job.result_json ->> '$.augmentedBlocks', job.metadata_json ->> '$.augmentedBlocks', '[]')))
      FROM action_work_jobs AS job
      WHERE job.job_id = CASE WHEN json_valid(outputs) THEN outputs ->> '$.jobId' END),
    outputs)`;

// Runs that were cut off don't say when they did what. People's own changes leave receipts as well.
const CHANGES = `
  WITH change AS (
    SELECT step.rowid AS id, run.run_id IS NULL AND step.surface = 'mcp' AS isFromOutside,
      coalesce(step.completed_at, step.started_at, run.completed_at, run.started_at) AS time
    FROM action_invocations AS step LEFT JOIN agent_run_receipts AS run ON run.run_id = step.run_id
    WHERE step.action_id IN (SELECT value FROM json_each(?))
      AND step.error_type IS NULL AND step.gate IS NULL AND step.commit_status = 'committed'
      AND coalesce(step.vault_id, run.vault_id) IN (?, ?)
      AND CASE WHEN run.run_id IS NULL
        THEN step.surface = 'mcp' OR step.actor_id IN (SELECT value FROM json_each(?))
        ELSE run.actor_type = 'agent' END)
  SELECT change.id, time, action_id AS actionId, actor_id AS actorId, caller_name AS callerName, isFromOutside,
    coalesce(run_id, run_execution_id) AS runId, inputs, ${OUTCOME} AS outputs
  FROM (SELECT * FROM change WHERE time >= ? ORDER BY time DESC, id DESC LIMIT ? OFFSET ?) AS change
  JOIN action_invocations ON action_invocations.rowid = change.id
  ORDER BY time DESC, change.id DESC`;

/** What agents and programs outside have changed in a vault, the latest first. */
export function readChanges(
  receipts: QueryConnection,
  { vaultId, actionIds, agentIds, since = 0 }: ChangeQuery,
  limit: number,
  offset: number,
): Promise<ChangeRow[]> {
  const values = [
    JSON.stringify(actionIds),
    toVaultId(vaultId),
    stripVaultPrefix(vaultId),
    JSON.stringify(agentIds),
    since,
    limit,
    offset,
  ];
  return readInThread<ChangeRow>(receipts, CHANGES, ...values);
}
