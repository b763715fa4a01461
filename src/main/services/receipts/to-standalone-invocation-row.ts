import { leaveOutTexts } from "../../database/schemas/agent-receipts/leave-out-texts.ts";
import type { InvocationReceipt } from "./invocation-receipt.ts";
import type { StepReceipt } from "./run-record.ts";

/**
 * The row of an invocation that no run records. Only a run that the caller named is kept in it. Without one it belongs to no
 * conversation, and holds no texts.
 */
export function toStandaloneInvocationRow(
  receipt: InvocationReceipt,
  runExecutionId: string | undefined,
  isChange = false,
): StepReceipt {
  const { actorType, policyTrace, costUsd, vaultId, ...recorded } = receipt;
  const row = { ...recorded, stepIndex: 0, cost: costUsd, vaultId: vaultId ?? undefined, runExecutionId };
  if (runExecutionId) return row;
  const { inputs, outputs, hitlOutcome, costPreviewOutcome } = row;
  return {
    ...row,
    inputs: leaveOutTexts(inputs, isChange),
    outputs: leaveOutTexts(outputs, isChange),
    hitlOutcome: hitlOutcome && { ...hitlOutcome, userReasoning: undefined },
    costPreviewOutcome: costPreviewOutcome && { ...costPreviewOutcome, userReasoning: undefined },
  };
}
