/*
 * Turns the receipt of an invocation into what a model gets. The shape of the answer decides: a
 * list becomes a report with one line per row, a single invocation becomes its line, and a refusal
 * becomes a sentence with the reason. Anything else gives undefined.
 */
import { z } from "zod";
import { isRecord } from "../../../../../shared/values.ts";
import type { ProjectedToolResult } from "../../vault-query/tool-results/projected-tool-result.ts";
import { joinReport } from "./join-report.ts";

/**
 * Only the id is required. Other fields that are absent or malformed fall back, so an incomplete
 * row can still be told.
 */
const RowSchema = z.object({
  invocationId: z.string(),
  actionId: z.string().catch("unknown"),
  commitStatus: z.string().catch(""),
  durationMs: z.number().catch(0),
  errorType: z.string().catch(""),
});

export function projectInvocationResult(result: unknown): ProjectedToolResult | undefined {
  const content = isRecord(result) ? describe(result) : undefined;
  const projectionVersion = "agent-introspect-invocation.v1";
  return content && { ...content, _meta: { canonicalResult: result, projectionVersion } };
}

function describe({
  invocation,
  invocations,
  deniedReason,
}: Record<string, unknown>): Omit<ProjectedToolResult, "_meta"> | undefined {
  if (Array.isArray(invocations)) {
    // Rows that don't parse are dropped without an error, and row_count counts those that are
    // left.
    const rows = invocations
      .flatMap((row) => RowSchema.safeParse(row).data ?? [])
      .map(summarizeInvocationRow);
    const headLine = `Invocation has ${rows.length} row(s) (retries / escalation).`;
    return {
      structuredContent: {
        outcome: "multi-row",
        row_count: rows.length,
        rows: rows.map(({ record }) => record),
      },
      text: joinReport(
        headLine,
        rows.map(({ line }) => line),
      ),
    };
  }
  const { data: row } = RowSchema.safeParse(invocation);
  if (row) {
    const { line, record } = summarizeInvocationRow(row);
    return { structuredContent: record, text: line };
  }
  // An invocation that is there but couldn't be parsed must not pass for a refusal, nor may a null
  // one without a reason.
  if ((invocation ?? null) !== null || typeof deniedReason !== "string") return undefined;
  return {
    structuredContent: { outcome: "denied", denied_reason: deniedReason },
    text: `Invocation receipt unavailable (${deniedReason}).`,
  };
}

function summarizeInvocationRow({
  actionId,
  commitStatus,
  durationMs,
  errorType,
}: z.output<typeof RowSchema>) {
  // No error alone isn't success: a row that was rolled back without an error type gets success
  // false and no error_type.
  const hasFailed = errorType !== "";
  return {
    line: `${actionId} ${commitStatus} ${durationMs}ms${hasFailed ? ` error=${errorType}` : ""}`,
    record: {
      action_id: actionId,
      success: !hasFailed && commitStatus === "committed",
      duration_ms: durationMs,
      ...(hasFailed && { error_type: errorType }),
    },
  };
}
