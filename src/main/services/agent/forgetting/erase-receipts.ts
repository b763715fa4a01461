import { setImmediate as letOthersWork } from "node:timers/promises";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import {
  INPUT_THREAD_ID,
  TELLS_OF_RUNS,
} from "../../../database/schemas/agent-receipts/receipts-of-threads.ts";
import { stripVaultPrefix } from "../../../database/vault-names.ts";
import { writeWithoutStalling } from "../../../database/write-without-stalling.ts";
import { keepOnlyIds } from "../../../libs/keep-only-ids.ts";
import type { ForgottenThread } from "../memory/threads/forgotten-threads.ts";
import { hasChangedSomething } from "../receipts/changes/has-changed-something.ts";

/** When an assistant outside worked for a conversation, and in whose name. */
export interface OutsideRun {
  readonly agentId: string;
  readonly startedAt: number;
  readonly completedAt: number;
}

/** Whether an action only reads: nothing of what it was given and has answered needs to be kept. */
export type ReadingCheck = (actionId: string) => boolean;

interface Receipt {
  readonly id: number;
  readonly actionId: string;
  readonly invocationId: string | null;
  readonly inputs: string | null;
  readonly outputs: string | null;
}

const RECEIPTS_AT_ONCE = 20;

const RECEIPTS = `
  SELECT rowid AS id FROM action_invocations WHERE run_id IN (SELECT value FROM json_each(@runIds))
  UNION SELECT rowid FROM action_invocations WHERE run_execution_id IN (SELECT value FROM json_each(@runIds))
  UNION SELECT rowid FROM action_invocations WHERE ${INPUT_THREAD_ID} = @threadId AND started_at <= @forgottenAt
  UNION SELECT rowid FROM action_invocations
    WHERE ${TELLS_OF_RUNS} AND EXISTS (
      SELECT 1 FROM json_each(json_insert(@runIds, '$[#]', @threadId))
      WHERE instr(inputs, value) > 0 OR instr(outputs, value) > 0)`;

// Earlier versions did not write down for which answer an assistant outside had called an action.
const RECEIPTS_OF_OUTSIDE_RUN = `
  SELECT rowid AS id FROM action_invocations
  WHERE surface = 'mcp' AND run_id IS NULL AND run_execution_id IS NULL
    AND started_at BETWEEN @startedAt AND @completedAt AND actor_id = @agentId`;

const IS_VAULT = "IN (@vaultId, @olderId)";

// A step without a vault has that of its run. What is done to a vault can be called for in another one.
const RECEIPTS_OF_VAULT = `
  SELECT step.rowid AS id
  FROM action_invocations AS step LEFT JOIN agent_run_receipts AS run ON run.run_id = step.run_id
  WHERE coalesce(step.vault_id, run.vault_id) ${IS_VAULT}
    OR CASE WHEN json_valid(step.inputs) THEN step.inputs ->> '$.vaultId' END ${IS_VAULT}
    OR (step.action_id GLOB 'vault.*' AND instr(step.outputs, @vaultId) > 0)`;

const FORGET_RECEIPT = `
  UPDATE action_invocations SET inputs = @inputs, outputs = @outputs, policy_decisions = NULL,
    error_type = coalesce(error_type, @errorType), target_path = NULL, content_hash_prefix = NULL,
    ${["hitl_outcome", "cost_preview_outcome"]
      .map(
        (name) => `${name} = CASE WHEN json_valid(${name}) THEN json_remove(${name}, '$.userReasoning') END`,
      )
      .join(", ")}
  WHERE rowid = @id`;

const forgetRuns = (condition: string) =>
  `UPDATE agent_run_receipts SET inputs = NULL WHERE ${condition} AND inputs IS NOT NULL`;
const FORGET_RUNS = forgetRuns("run_id IN (SELECT value FROM json_each(?))");

const forgetWork = (condition: string) => [
  `UPDATE action_work_results SET payload_json = NULL
   WHERE job_id IN (SELECT job_id FROM action_work_jobs WHERE ${condition})`,
  `UPDATE action_work_jobs SET result_json = NULL, error_message = NULL, progress_message = NULL
   WHERE ${condition}`,
];
// Long work that was called for goes on, and has told nothing yet.
const FORGET_WORK = forgetWork("invocation_id = ? AND completed_at IS NOT NULL");

const FORGET_RUNS_AND_WORK_OF_VAULT = [
  forgetRuns(`vault_id ${IS_VAULT}`),
  ...forgetWork(`vault_id ${IS_VAULT}`),
];

/**
 * Takes out of the receipts of a conversation what was said in it. They still tell what was done, when, at what cost and
 * how it ended, and of each change the ids of what was changed.
 */
export async function eraseReceipts(
  connect: () => QueryConnection,
  thread: ForgottenThread,
  {
    outsideRuns,
    isReading,
  }: { readonly outsideRuns: readonly OutsideRun[]; readonly isReading: ReadingCheck },
): Promise<void> {
  const forgotten = { ...thread, runIds: JSON.stringify(thread.runIds) };
  const ids = [
    ...connect().all<{ id: number }>(RECEIPTS, forgotten),
    ...outsideRuns.flatMap((run) => connect().all<{ id: number }>(RECEIPTS_OF_OUTSIDE_RUN, run)),
  ];
  await forgetReceipts(connect, ids, isReading);
  await writeWithoutStalling(connect, (connection) => connection.run(FORGET_RUNS, forgotten.runIds));
}

/** The same for whatever was done in a vault that is gone, also without a conversation. */
export async function eraseReceiptsOfVault(
  connect: () => QueryConnection,
  vaultId: string,
  isReading: ReadingCheck,
): Promise<void> {
  // Some older rows have the id without its prefix.
  const ids = { vaultId, olderId: stripVaultPrefix(vaultId) };
  await forgetReceipts(connect, await readInThread(connect(), RECEIPTS_OF_VAULT, ids), isReading);
  await writeWithoutStalling(connect, (connection) => {
    for (const sql of FORGET_RUNS_AND_WORK_OF_VAULT) connection.run(sql, ids);
  });
}

async function forgetReceipts(
  connect: () => QueryConnection,
  receipts: readonly { readonly id: number }[],
  isReading: ReadingCheck,
): Promise<void> {
  for (let start = 0; start < receipts.length; start += RECEIPTS_AT_ONCE) {
    const some = receipts.slice(start, start + RECEIPTS_AT_ONCE);
    await writeWithoutStalling(connect, (connection) => {
      for (const { id } of some) forgetReceipt(connection, id, isReading);
    });
    await letOthersWork();
  }
}

function forgetReceipt(connection: QueryConnection, id: number, isReading: ReadingCheck): void {
  const receipt = connection.get<Receipt>(
    `SELECT rowid AS id, action_id AS actionId, invocation_id AS invocationId, inputs, outputs
     FROM action_invocations WHERE rowid = ?`,
    id,
  );
  if (!receipt) return;
  const onlyReads = isReading(receipt.actionId);
  const keep = (json: string | null) => {
    const kept = onlyReads ? undefined : keepOnlyIds(parseRecord(json));
    return kept === undefined ? null : JSON.stringify(kept);
  };
  // Some actions say only in their answer that they have changed nothing.
  const isUndone = !onlyReads && !hasChangedSomething(parseRecord(receipt.outputs) ?? {});
  connection.run(FORGET_RECEIPT, {
    id,
    inputs: keep(receipt.inputs),
    outputs: keep(receipt.outputs),
    errorType: isUndone ? "provider-error" : null,
  });
  if (receipt.invocationId) for (const sql of FORGET_WORK) connection.run(sql, receipt.invocationId);
}
