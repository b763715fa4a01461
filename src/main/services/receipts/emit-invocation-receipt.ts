import { messageOf } from "../../libs/message-of.ts";
import { buildInvocationReceipt, type ReceiptSource } from "./build-invocation-receipt.ts";
import type { CallerHint } from "./caller-hint.ts";
import type { InvocationReceipt } from "./invocation-receipt.ts";
import { ReceiptPersistError } from "./receipt-persist-error.ts";
import type { ReceiptStore } from "./receipt-store.ts";
import { resolveReceiptActorType } from "./resolve-receipt-actor-type.ts";
import { toStandaloneInvocationRow } from "./to-standalone-invocation-row.ts";

export interface ReceiptEmission extends Omit<ReceiptSource, "runExecutionId" | "actorType"> {
  readonly runExecutionId?: string;
  /** "aggregated" receipts are stored with their run, by its owner. */
  readonly mode: "aggregated" | "standalone";
  readonly callerHint?: CallerHint;
  /** Whether the action does more than read. */
  readonly isChange?: boolean;
  readonly receiptStore?: Pick<ReceiptStore, "saveStandaloneInvocation">;
}

export async function emitInvocationReceipt(emission: ReceiptEmission): Promise<InvocationReceipt> {
  const { actionResult, ctx, invocationId, runExecutionId, mode, receiptStore } = emission;
  const { callerHint = "bridge", isChange } = emission;
  const receipt = buildInvocationReceipt({
    ...emission,
    runExecutionId: runExecutionId || invocationId,
    actorType: resolveReceiptActorType(ctx, callerHint),
  });
  if (mode === "aggregated") return receipt;

  const { actionId } = actionResult.execution;
  if (!receiptStore) {
    throw new ReceiptPersistError(
      `emitInvocationReceipt: mode='standalone' requires a receiptStore parameter (callerHint='${callerHint}', actionId='${actionId}')`,
    );
  }
  try {
    const row = toStandaloneInvocationRow(receipt, runExecutionId, isChange);
    await receiptStore.saveStandaloneInvocation(row);
  } catch (cause) {
    throw new ReceiptPersistError(
      `Failed to persist standalone invocation receipt for action '${actionId}' (callerHint='${callerHint}'): ${messageOf(cause)}`,
      { cause },
    );
  }
  return receipt;
}
