/*
 * Reduces a run's record to a summary for outside programs. toReceiptSummary copies the permitted
 * fields by name, then has the result checked against the forbidden keys before returning it. The
 * check throws and removes nothing, so a forbidden key means that no summary is handed out at all.
 */
import { RECEIPT_MCP_STRIP_FIELDS } from "./receipt-mcp-strip-fields.ts";
import type { RunRecord } from "./run-record.ts";

/** The part of a run's record that outside programs may see. */
export type ReceiptSummary = Pick<
  RunRecord,
  | "runId"
  | "actor"
  | "surface"
  | "vaultId"
  | "status"
  | "cost"
  | "duration"
  | "stepCount"
  | "startedAt"
  | "completedAt"
> & { readonly compensated?: { readonly outcome: string; readonly stepCount: number } };

/**
 * Adds fields of the record that the strip list itself doesn't name.
 */
const FORBIDDEN_KEYS = new Set(["inputs", "changes", "steps", ...RECEIPT_MCP_STRIP_FIELDS]);

export function toReceiptSummary(record: Omit<RunRecord, "steps">): ReceiptSummary {
  const { runId, actor, surface, vaultId, status, cost, duration, stepCount, startedAt, completedAt } =
    record;
  const { compensated } = record;
  const summary = {
    runId,
    actor,
    surface,
    vaultId,
    status,
    cost,
    duration,
    stepCount,
    startedAt,
    completedAt,
    ...(compensated && {
      compensated: { outcome: compensated.outcome, stepCount: compensated.compensatedStepIds.length },
    }),
  };
  assertReceiptSummarySafe(summary);
  return summary;
}

/** Throws where somebody has widened a summary by a private field. */
export function assertReceiptSummarySafe(value: unknown): void {
  if (typeof value !== "object" || value === null) throw new Error("ReceiptSummary must be an object");
  for (const key of FORBIDDEN_KEYS) {
    // A dotted key is also tried as a path: "hitl_outcome.userReasoning" matches only where
    // hitl_outcome is an object holding userReasoning. Keys without a dot are sought at the top
    // level alone.
    if (Object.hasOwn(value, key) || hasPath(value, key.split("."))) {
      throw new Error(`ReceiptSummary must not contain '${key}' — MCP-safe projection is incomplete`);
    }
  }
}

function hasPath(value: unknown, [key, ...rest]: readonly string[]): boolean {
  // No parts are left, so the whole path exists, whatever value lies at its end.
  if (key === undefined) return true;
  if (typeof value !== "object" || value === null || Array.isArray(value)) return false;
  return Object.hasOwn(value, key) && hasPath((value as Record<string, unknown>)[key], rest);
}
