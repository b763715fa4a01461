import type { ActionSurface } from "../../../../shared/actions/action-capabilities.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionResult } from "../../services/action-registry/action-result.ts";
import { isActorType } from "../../services/action-registry/is-actor-type.ts";
import { buildInvocationReceipt } from "../../services/receipts/build-invocation-receipt.ts";
import { ReceiptConstructionError } from "../../services/receipts/receipt-construction-error.ts";
import type { ReceiptStore } from "../../services/receipts/receipt-store.ts";
import type { StepReceipt } from "../../services/receipts/run-record.ts";
import { toStandaloneInvocationRow } from "../../services/receipts/to-standalone-invocation-row.ts";

export interface TracedRun {
  readonly runId: string;
  /** As it may be recorded, like the input. */
  readonly result: ActionResult;
  readonly ctx: ExecutionContext;
  readonly surface: ActionSurface;
  readonly startedAt: number;
  readonly completedAt: number;
  readonly input: unknown;
  readonly succeeded: boolean;
}

const SAVE_TIMEOUT_MS = 2_000;

const logger = OTelLoggerFactory.getLogger("kestrune.features.action-registry.renderer-invocation-trace");

/** Tells whether it was saved. Nobody waits for longer than a moment. */
export async function saveRendererActionRunReceipt(
  receiptStore: Pick<ReceiptStore, "save">,
  run: TracedRun,
): Promise<boolean> {
  const { runId, result, ctx, surface, startedAt, completedAt, input, succeeded } = run;
  const { actionId } = result.execution;
  const { actorId: id, type } = ctx;
  const step = buildStep(run);
  if (!step) return false;
  try {
    const saving = receiptStore.save({
      runId,
      actor: { id, type: isActorType(type) ? type : "system" },
      surface,
      vaultId: ctx.environment.activeVaultId ?? "unknown",
      status: succeeded ? "completed" : "failed-permanent",
      cost: 0,
      duration: Math.max(0, completedAt - startedAt),
      stepCount: 1,
      startedAt,
      completedAt,
      steps: [step],
      inputs: input,
      runMode: "live",
    });
    await withinTimeout(saving);
    return true;
  } catch (error) {
    const details = { runId, actionId, error: messageOf(error) };
    logger.warn("Renderer action receipt persistence failed", details);
    return false;
  }
}

function buildStep({ runId, result, ctx, surface, input, startedAt }: TracedRun): StepReceipt | undefined {
  const { executionId: invocationId, actionId, actorId, durationMs } = result.execution;
  try {
    const source = { actionResult: result, ctx, surface, invocationId, runExecutionId: runId, startedAt };
    return toStandaloneInvocationRow(buildInvocationReceipt({ ...source, inputs: input }), runId);
  } catch (error) {
    const details = { actionId, error: messageOf(error) };
    if (!(error instanceof ReceiptConstructionError)) {
      logger.warn("Renderer action receipt construction threw unexpectedly", details);
      return undefined;
    }
    logger.warn("Renderer action receipt construction failed", details);
    return {
      stepIndex: 0,
      actionId,
      actorId,
      inputs: input,
      cost: 0,
      durationMs,
      ...(result.success && { outputs: result.data }),
      commitStatus: result.success ? "committed" : "rolled_back",
    };
  }
}

async function withinTimeout(saving: Promise<void>): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_, reject) => {
    const error = new Error(`receipt save exceeded ${SAVE_TIMEOUT_MS}ms timeout`);
    timer = setTimeout(() => reject(error), SAVE_TIMEOUT_MS);
  });
  try {
    await Promise.race([saving, timeout]);
  } finally {
    clearTimeout(timer);
  }
}
