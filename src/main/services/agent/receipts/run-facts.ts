import type { PlainRecord } from "../../../../../shared/values.ts";
import type { QueryEventDto } from "../../event-store/event-records.ts";
import type { Operation } from "../../event-store/event-store-row.ts";
import type { RunRecord, StepReceipt } from "../../receipts/run-record.ts";
import { errorTypeOfEvent } from "./error-type-of-event.ts";

// Agents would else read in the records of earlier runs what these found in sources that are closed by now, and have it
// recorded anew: all that they are told is what was done when, how long it took and how it ended.

const IDS = ["actionId", "invocationId", "executionId", "runId", "threadId", "requestId"];
const TOOLS = ["gen_ai.tool.name", "toolName", "actionId"];
const OUTCOMES = ["resolvedAs", "decision", "kestrune.run.stop_condition", "terminalReason"];
const DURATIONS = ["kestrune.tool.duration_ms", "durationMs", "latencyMs"];
/** What only names something. Models can call tools that don't exist by any text. */
const NAME = /^[\w.:-]{1,80}$/;

export function toEventFacts({ refs, data, ...event }: QueryEventDto): QueryEventDto {
  const { seq, type, source, correlationId, timestamp } = event;
  const ids = IDS.filter((name) => isName(refs[name])).map((name) => [name, refs[name]]);
  const facts = {
    tool: findNamed(data, TOOLS),
    outcome: readSuccess(data) ?? findNamed(data, OUTCOMES),
    durationMs: DURATIONS.map((name) => data[name]).find((value) => typeof value === "number"),
    errorType: [errorTypeOfEvent(data)].find(isName),
  };
  return {
    seq,
    type,
    source,
    correlationId,
    timestamp,
    refs: Object.fromEntries(ids),
    summary: null,
    data: Object.fromEntries(Object.entries(facts).filter(([, value]) => value !== undefined)),
  };
}

export function toOperationFacts(operation: Operation): Operation {
  return { ...operation, actor: null, interface: null, summary: null, data: null };
}

export function toReceiptFacts({ inputs, steps, ...run }: RunRecord): RunRecord {
  return { ...run, steps: steps.map(toStepFacts) };
}

export function toStepFacts(step: StepReceipt): StepReceipt {
  const { inputs, outputs, policyDecisions, hitlOutcome, costPreviewOutcome, targetPath, ...facts } = step;
  return facts;
}

const isName = (value: unknown): value is string => typeof value === "string" && NAME.test(value);

const findNamed = (data: PlainRecord, names: readonly string[]): string | undefined =>
  names.map((name) => data[name]).find(isName);

function readSuccess({ isError, ...data }: PlainRecord): string | undefined {
  // Outside assistants tell it the other way round.
  const ofOutside = typeof isError === "boolean" ? !isError : undefined;
  const success = data["kestrune.tool.success"] ?? data.success ?? ofOutside;
  if (typeof success !== "boolean") return undefined;
  return success ? "succeeded" : "failed";
}
