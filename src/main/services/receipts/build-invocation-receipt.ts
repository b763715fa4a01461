import type { ActionSurface } from "../../../../shared/actions/action-capabilities.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import type { ActionResult } from "../action-registry/action-result.ts";
import { isActorType } from "../action-registry/is-actor-type.ts";
import { classifyReceiptErrorType } from "./classify-receipt-error-type.ts";
import {
  type InvocationReceipt,
  InvocationReceiptSchema,
  type ReceiptActorType,
  type ReceiptAuditFields,
} from "./invocation-receipt.ts";
import { ReceiptConstructionError } from "./receipt-construction-error.ts";
import { toReceiptValue } from "./receipt-value.ts";
import { toApprovalOutcomeFields } from "./to-approval-outcome-fields.ts";

export interface ReceiptSource {
  readonly actionResult: ActionResult;
  readonly ctx: ExecutionContext;
  readonly surface: ActionSurface;
  readonly invocationId: string;
  readonly runExecutionId: string;
  readonly inputs?: unknown;
  /** The JSON text of the result's data, where it has been made already. */
  readonly outputsJson?: string | undefined;
  readonly startedAt: number;
  readonly costUsd?: number;
  readonly actorType?: ReceiptActorType;
  readonly callerName?: string | undefined;
  readonly policyDecisions?: unknown;
  readonly auditFields?: ReceiptAuditFields;
}

/** Makes the record of one invocation. What can't be recorded as it was, is not recorded as something else. */
export function buildInvocationReceipt(source: ReceiptSource): InvocationReceipt {
  const { actionResult, ctx, startedAt, costUsd = 0, policyDecisions, auditFields } = source;
  const { actionId, actorId, durationMs } = actionResult.execution;
  const { policyTrace } = actionResult;
  const receipt = InvocationReceiptSchema.safeParse({
    invocationId: source.invocationId,
    runExecutionId: source.runExecutionId,
    actionId,
    actorId,
    actorType: source.actorType ?? actorTypeOf(ctx, actionId),
    callerName: source.callerName,
    surface: source.surface,
    vaultId: ctx.environment.activeVaultId ?? null,
    startedAt,
    completedAt: startedAt + durationMs,
    durationMs,
    inputs: toReceiptValue(source.inputs),
    costUsd,
    ...outcomeOf(source),
    policyDecisions,
    ...toApprovalOutcomeFields(policyTrace),
    policyTrace,
    ...auditFields,
  });
  if (receipt.success) return receipt.data;
  const issues = receipt.error.issues.map(({ path, message }) => `${path.join(".") || "<root>"}: ${message}`);
  const message = `Receipt construction failed for action '${actionId}': ${issues.join("; ")}`;
  throw new ReceiptConstructionError(message, actionId, receipt.error);
}

function outcomeOf({ actionResult: result, outputsJson }: ReceiptSource): Partial<InvocationReceipt> {
  if (result.success) return { outputs: toReceiptValue(result.data, outputsJson), commitStatus: "committed" };
  const { gate } = result;
  // Only there did the action run and give up: nothing else left anything to take back.
  const commitStatus = gate === "execution" ? "rolled_back" : "committed";
  return { commitStatus, gate, errorType: classifyReceiptErrorType(result) };
}

function actorTypeOf({ type }: ExecutionContext, actionId: string): ReceiptActorType {
  if (isActorType(type)) return type;
  const cause = `[receipts] unknown ExecutionContext.type '${type}' — fail-closed per U-B7 actor-type taxonomy`;
  throw new ReceiptConstructionError(
    `Unknown ExecutionContext.type for action '${actionId}': ${cause}`,
    actionId,
  );
}
