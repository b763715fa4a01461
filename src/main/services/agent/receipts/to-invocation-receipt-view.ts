/*
 * Flattens a step, the id and actor of its run's header and a vault id into one record. Basic
 * fields get a fallback where the step lacks them, while the optional ones are picked by a list of
 * names that also gives their type.
 */
import type { RunHeader } from "../../receipts/receipt-store.ts";
import type { StepReceipt } from "../../receipts/run-record.ts";

/**
 * `as const` keeps the literal names that the `Pick` below needs, and `satisfies` rejects a name
 * that `StepReceipt` doesn't have.
 */
const PRESENT_WHEN_TOLD = [
  "inputs",
  "outputs",
  "gate",
  "errorType",
  "policyDecisions",
  "hitlOutcome",
  "costPreviewOutcome",
] as const satisfies readonly (keyof StepReceipt)[];

export type InvocationReceiptView = ReturnType<typeof toInvocationReceiptView>;

/** A step of a run as the receipt of a single invocation. */
export function toInvocationReceiptView(step: StepReceipt, { runId, actor }: RunHeader, vaultId: string) {
  // Null, 0 and empty texts stay; an undefined field leaves no key behind.
  const told = PRESENT_WHEN_TOLD.filter((field) => step[field] !== undefined);
  return {
    invocationId: step.invocationId ?? "",
    runExecutionId: step.runExecutionId ?? runId,
    actionId: step.actionId,
    actorId: step.actorId,
    actorType: actor.type,
    surface: step.surface ?? "in-app",
    vaultId,
    startedAt: step.startedAt ?? 0,
    completedAt: step.completedAt ?? null,
    durationMs: step.durationMs,
    costUsd: step.cost,
    commitStatus: step.commitStatus,
    ...(Object.fromEntries(told.map((field) => [field, step[field]])) as Pick<
      StepReceipt,
      (typeof PRESENT_WHEN_TOLD)[number]
    >),
  };
}
