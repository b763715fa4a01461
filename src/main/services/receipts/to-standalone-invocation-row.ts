import type { InvocationReceipt } from "./invocation-receipt.ts";
import type { StepReceipt } from "./run-record.ts";

/** The row of an invocation that no run records. Only a run that the caller named is kept in it. */
export function toStandaloneInvocationRow(
  receipt: InvocationReceipt,
  runExecutionId: string | undefined,
): StepReceipt {
  const { actorType, policyTrace, costUsd, vaultId, ...recorded } = receipt;
  return { ...recorded, stepIndex: 0, cost: costUsd, vaultId: vaultId ?? undefined, runExecutionId };
}
