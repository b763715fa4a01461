/*
 * Turns the outcome of one tool call into a flat record for those who follow the run, and into a
 * sentence that says why there is no result. Both start from the same union, whose `kind` decides
 * which fields can be read. Publishing goes through describeOutcome: a success gives its data,
 * size and source ids, and any other kind gives a fixed blank record with an error type and the
 * sentence from explainOutcome. Nothing is kept between calls.
 */
import { isRecord } from "../../../../../../shared/values.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { ActionFailureResult, ActionResult } from "../../../action-registry/action-result.ts";
import { quietly } from "../../../action-registry/quietly.ts";
import { type EnrichedToolResult, getRunPublisher } from "../../../action-registry/run-publishers.ts";
import { classifyReceiptErrorType } from "../../../receipts/classify-receipt-error-type.ts";
import type { ReceiptConstructionError } from "../../../receipts/receipt-construction-error.ts";
import { isEmptyToolResult } from "./is-empty-tool-result.ts";

/** What one call of a tool amounts to. */
export type BridgedToolOutcome =
  | { readonly kind: "success"; readonly data: unknown; readonly sizeBytes: number }
  | { readonly kind: "failure"; readonly result: ActionFailureResult }
  | { readonly kind: "undone"; readonly reason: string; readonly data: unknown }
  | { readonly kind: "abort"; readonly reason: string; readonly result?: ActionResult | undefined }
  | { readonly kind: "thrown"; readonly error: unknown }
  | { readonly kind: "receipt-construction-failed"; readonly error: ReceiptConstructionError };

export interface BridgedToolCall {
  readonly runExecutionId: string | undefined;
  readonly actionId: string;
  readonly toolCallId: string;
  readonly durationMs: number;
  readonly outcome: BridgedToolOutcome;
}

/** Why the calls of a run end that has used up its time: the run aborts them with this reason. */
export const HARD_WALL_CLOCK_REASON = "max_wall_clock_reached";

/**
 * Spread into the record of each outcome that isn't a success. The record therefore shows no data
 * even where the outcome carries some, as `undone` does.
 */
const FAILED = { success: false, result: null, empty: false, resultSizeBytes: 0, externalRecordIds: null };

/** Tells those who follow a run, and never fails. */
export function publishBridgedToolResult(call: BridgedToolCall): void {
  const { runExecutionId, actionId, toolCallId, durationMs, outcome } = call;
  // The record is built inside the callback, so that an error in describing the outcome is handled
  // like one in publishing. Where the run has no publisher, `?.` skips the arguments too, and
  // nothing is described.
  quietly(() =>
    getRunPublisher(runExecutionId)?.publishEnrichedToolResult({
      stepNumber: null,
      toolName: actionId,
      toolCallId,
      durationMs,
      ...describeOutcome(outcome),
    }),
  );
}

/** Why there is no result, for the model and for the record. */
export function explainOutcome(outcome: Exclude<BridgedToolOutcome, { kind: "success" }>): string {
  if (outcome.kind === "failure") return outcome.result.error.message;
  if (outcome.kind === "undone") return outcome.reason;
  // Only `thrown` and `receipt-construction-failed` get past this line's test, and both have an
  // `error`.
  if (outcome.kind !== "abort") return messageOf(outcome.error);
  if (outcome.reason === HARD_WALL_CLOCK_REASON) {
    return "Tool invocation aborted because the run reached its hard wall-clock budget";
  }
  // An abort may bring along the action's own failure, which says more than the general sentence.
  // A result that succeeded before the abort explains nothing and is passed over.
  const { result } = outcome;
  return result && !result.success ? result.error.message : "Tool invocation aborted by caller";
}

type Described = Omit<EnrichedToolResult, "stepNumber" | "toolName" | "toolCallId" | "durationMs">;

function describeOutcome(outcome: BridgedToolOutcome): Described {
  if (outcome.kind !== "success") {
    return { ...FAILED, errorType: errorTypeOf(outcome), errorMessage: explainOutcome(outcome) };
  }
  const { data, sizeBytes } = outcome;
  return {
    success: true,
    result: data,
    empty: isEmptyToolResult(data),
    resultSizeBytes: sizeBytes,
    errorType: null,
    errorMessage: null,
    externalRecordIds: readExternalRecordIds(data),
  };
}

/**
 * An abort hands on its reason as it stands, so a run that is out of time is recorded as
 * `max_wall_clock_reached`.
 */
function errorTypeOf(outcome: Exclude<BridgedToolOutcome, { kind: "success" }>): string {
  switch (outcome.kind) {
    case "failure":
      return classifyReceiptErrorType(outcome.result);
    case "abort":
      return outcome.reason;
    case "undone":
    case "thrown":
      return "provider-error";
    case "receipt-construction-failed":
      return outcome.kind;
  }
}

/** Under which ids the blocks that were found are known at their source. */
function readExternalRecordIds(data: unknown): readonly string[] | null {
  if (!isRecord(data)) return null;
  // What isn't an array drops out, and the rest become one list in this order. Hits with the ids
  // "a" and "b" and records with "b" and "" give ["a", "b"].
  const rows = [data.hits, data.blocks, data.records].filter(Array.isArray).flat();
  const ids = rows.map((row) => (isRecord(row) ? row.sourceUid : undefined));
  const known = [...new Set(ids.filter((id): id is string => typeof id === "string" && id !== ""))];
  return known.length > 0 ? known : null;
}
