import { basename } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { QueryConnection } from "../connection/query-connection.ts";
import { leaveOutTexts } from "../schemas/agent-receipts/leave-out-texts.ts";
import { askForRenewal } from "./is-renewed.ts";

interface Call {
  readonly id: number;
  readonly actionId: string;
  readonly inputs: string | null;
  readonly outputs: string | null;
  readonly hasReasons: 0 | 1;
}

const CALLS_AT_ONCE = 200;
/** Whoever waits to write tries again in a moment. */
const PAUSE_MS = 10;

const IS_ALONE = "run_id IS NULL AND run_execution_id IS NULL";
/** With what people said to a question. */
const ANSWERS = ["hitl_outcome", "cost_preview_outcome"];
const SOME_CALLS = `
  SELECT rowid AS id, action_id AS actionId, inputs, outputs,
    instr(concat(${ANSWERS.join(", ")}), '"userReasoning"') > 0 AS hasReasons
  FROM action_invocations NOT INDEXED
  WHERE rowid > ? AND ${IS_ALONE} ORDER BY rowid LIMIT ${CALLS_AT_ONCE}`;
const FORGET = `
  UPDATE action_invocations SET inputs = @inputs, outputs = @outputs,
    ${ANSWERS.map((name) => `${name} = CASE WHEN json_valid(${name}) THEN json_remove(${name}, '$.userReasoning') END`).join(", ")}
  WHERE rowid = @id AND ${IS_ALONE}`;

/**
 * Earlier versions have written down what was given to and read by calls that belong to no conversation, with which it would
 * be deleted. There can be very many. Tells whether there were any texts.
 */
export async function forgetTextsOfCalls(
  connection: QueryConnection,
  changingActions: ReadonlySet<string>,
): Promise<boolean> {
  let hadTexts = false;
  if (basename(connection.raw.name) !== "agent-receipts.db") return hadTexts;
  for (let last = 0; ; ) {
    const calls = connection.all<Call>(SOME_CALLS, last);
    if (calls.length === 0) return hadTexts;
    last = calls.at(-1)!.id;
    const changed = calls.flatMap((call) => withoutTexts(call, changingActions.has(call.actionId)) ?? []);
    if (changed.length === 0) continue;
    hadTexts = true;
    connection.transaction(() => {
      askForRenewal(connection.raw);
      for (const { id, inputs, outputs } of changed) connection.run(FORGET, { id, inputs, outputs });
    });
    await sleep(PAUSE_MS);
  }
}

/** Nothing where there was no text. */
function withoutTexts(call: Call, isChange: boolean): Call | undefined {
  const inputs = forget(call.inputs, isChange);
  const outputs = forget(call.outputs, isChange);
  const hadTexts = call.hasReasons || inputs !== call.inputs || outputs !== call.outputs;
  return hadTexts ? { ...call, inputs, outputs } : undefined;
}

function forget(json: string | null, isChange: boolean): string | null {
  try {
    return JSON.stringify(leaveOutTexts(JSON.parse(json ?? "null"), isChange)) ?? null;
  } catch {
    return null;
  }
}
