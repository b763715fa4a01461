/*
 * Sends a tool's result to telemetry as one event or two. The plain event goes out first for each
 * result, and the enriched one, with success, emptiness and size, follows where the result has no
 * receipt. Without telemetry nothing is sent.
 */
import { toReadableJson } from "../../../../receipts/receipt-value.ts";
import type { KestruneBusIntegration } from "../../../events/kestrune-bus-integration.ts";
import type { StepToolResult } from "../../../memory/journal/agent-step.ts";
import { isEmptyToolResult } from "../../../tools/bridge/is-empty-tool-result.ts";

/** Tells what came of a call. Actions that were called tell it themselves, for the record. */
export function publishToolResult(
  telemetry: Pick<KestruneBusIntegration, "publishToolResult" | "publishEnrichedToolResult"> | undefined,
  stepNumber: number,
  toolResult: StepToolResult,
): void {
  const { toolName, toolCallId, result, error, durationMs, invocationReceipt } = toolResult;
  // The error stays out of the shared part, since the enriched event names it errorMessage.
  const call = { stepNumber, toolName, toolCallId, result, durationMs };
  telemetry?.publishToolResult({ ...call, error });
  if (invocationReceipt) return;
  // A failure has size 0 and doesn't count as empty; a success is measured in UTF-8 bytes.
  telemetry?.publishEnrichedToolResult({
    ...call,
    success: error === null,
    errorMessage: error,
    externalRecordIds: null,
    errorType: error === null ? null : "provider-error",
    empty: error === null && isEmptyToolResult(result),
    resultSizeBytes: error === null ? Buffer.byteLength(toReadableJson(result) ?? "") : 0,
  });
}
