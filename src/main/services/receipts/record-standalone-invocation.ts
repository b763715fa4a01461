import type { ActionSurface } from "../../../../shared/actions/action-capabilities.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import type { ActionResult } from "../action-registry/action-result.ts";
import { quietly } from "../action-registry/quietly.ts";
import { applyReceiptInputSanitizer } from "./apply-receipt-input-sanitizer.ts";
import { applyReceiptOutputSanitizer } from "./apply-receipt-output-sanitizer.ts";
import { type InvocationContextHint, resolveCallerHint } from "./caller-hint.ts";
import { emitInvocationReceipt } from "./emit-invocation-receipt.ts";
import { ReceiptPersistError } from "./receipt-persist-error.ts";
import type { ReceiptStore } from "./receipt-store.ts";

interface StandaloneInvocation {
  readonly result: ActionResult;
  readonly action?: ActionDefinition;
  readonly ctx: ExecutionContext;
  readonly surface?: ActionSurface;
  readonly invocationContextHint?: InvocationContextHint;
  readonly invocationId: string;
  readonly inputs: unknown;
  readonly startedAt: number;
  /** The answer of a program outside for which it was done. */
  readonly runExecutionId?: string | undefined;
  readonly callerName?: string | undefined;
  readonly findReceiptStore: () => ReceiptStore | undefined;
  readonly logger: NamedLogger;
}

/** Stores what an action did that belongs to no run. Where that fails, the action has happened all the same. */
export async function recordStandaloneInvocation(invocation: StandaloneInvocation): Promise<void> {
  const { result, action, surface, invocationContextHint, invocationId, logger, ...source } = invocation;
  const { actionId } = result.execution;
  try {
    await emitInvocationReceipt({
      ...source,
      actionResult: applyReceiptOutputSanitizer({ result, action, logger, actionId, invocationId }),
      inputs: applyReceiptInputSanitizer(invocation),
      surface: surface ?? "in-app",
      invocationId,
      mode: "standalone",
      receiptStore: invocation.findReceiptStore(),
      callerHint: resolveCallerHint(surface, invocationContextHint),
      isChange: action !== undefined && action.sideEffectClass !== "read",
    });
  } catch (error) {
    // The action has left its receipt itself, before it handed anything out.
    if (error instanceof ReceiptPersistError && hasErrorCode(error.cause, "SQLITE_CONSTRAINT_UNIQUE")) return;
    const attributes = { actionId, invocationId, error: messageOf(error) };
    quietly(() => logger.warn("An invocation left no receipt", attributes));
  }
}
