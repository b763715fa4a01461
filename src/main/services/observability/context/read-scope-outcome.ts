/*
 * Copies the status and the reason of a decision, and leaves out a reason that is not text.
 */
import type { ScopeOutcome } from "../../../../../shared/observability/thread-context-budget.ts";
import { recordOf } from "../../../../../shared/values.ts";

/** Nothing for a decision without a status. */
export function readScopeOutcome(decision: unknown): ScopeOutcome | undefined {
  const { status, reason } = recordOf(decision);
  if (typeof status !== "string") return undefined;
  return { status, ...(typeof reason === "string" && { reason }) };
}
