/*
 * Turns the unknown result of a run receipt lookup into structured content, a short text and the
 * raw result under `_meta`. The schemas come first and fill in what is missing or of the wrong
 * type, so the code after them needs no checks of its own. A result without a receipt becomes a
 * denial; one with a receipt becomes a head line and an escaped line for each step.
 */
import { z } from "zod";
import { escapeSourceText } from "../../vault-query/projections/escape-source-text.ts";
import type { ProjectedToolResult } from "../../vault-query/tool-results/projected-tool-result.ts";
import { joinReport } from "./join-report.ts";

/**
 * Each field has its own `catch`, so a step whose cost is a text still shows the rest, with cost
 * 0. A step that is no object fails the array instead, and `steps` becomes [].
 */
const StepSchema = z.object({
  stepIndex: z.number().optional().catch(undefined),
  actionId: z.string().optional().catch(undefined),
  commitStatus: z.string().catch(""),
  durationMs: z.number().catch(0),
  cost: z.number().catch(0),
  errorType: z.string().catch(""),
});
const ReceiptSchema = z.object({
  runId: z.string().catch(""),
  status: z.string().catch("unknown"),
  stepCount: z.number().optional().catch(undefined),
  cost: z.number().catch(0),
  duration: z.number().catch(0),
  steps: z.array(StepSchema).catch([]),
});
const ResultSchema = z.object({
  runReceipt: ReceiptSchema.nullish(),
  deniedReason: z.string().catch("not-found"),
});

const PROJECTION_VERSION = "agent-introspect-run-receipt.v1";

export function projectRunReceiptResult(result: unknown): ProjectedToolResult | undefined {
  // There is no data where the result is no object, or where its receipt is present but no object;
  // the caller then gets undefined and not a denial.
  const { data } = ResultSchema.safeParse(result);
  if (!data) return undefined;
  const _meta = { canonicalResult: result, projectionVersion: PROJECTION_VERSION };
  const { runReceipt: receipt, deniedReason } = data;
  if (!receipt) {
    return {
      structuredContent: { outcome: "denied", denied_reason: deniedReason },
      text: `Run receipt unavailable (${deniedReason}).`,
      _meta,
    };
  }
  // `steps` has to stand before `stepCount`, whose default reads it. A count given by the receipt
  // wins, even if it differs from the number of steps listed.
  const { runId, status, steps, stepCount = steps.length, cost, duration } = receipt;
  const headLine = `Run ${runId} ${status} — ${stepCount} step(s), ${duration}ms, $${cost.toFixed(4)}`;
  return {
    structuredContent: {
      outcome: status,
      step_count: stepCount,
      tool_call_count: steps.filter(({ actionId }) => actionId !== undefined).length,
      duration_ms: duration,
    },
    text: joinReport(headLine, steps.map(renderStep)),
    _meta,
  };
}

function renderStep(step: z.output<typeof StepSchema>, position: number): string {
  // `position` is the index from `map`, so a third step without `stepIndex` shows as 2. An empty
  // `errorType` makes `error` empty too, and the line ends after the cost.
  const { stepIndex = position, actionId = "unknown", commitStatus, durationMs, cost, errorType } = step;
  const error = errorType && ` error=${errorType}`;
  return escapeSourceText(`${stepIndex} ${actionId} ${commitStatus} ${durationMs}ms cost=${cost}${error}`)
    .text;
}
