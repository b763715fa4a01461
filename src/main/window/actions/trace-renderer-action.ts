import { randomUUID } from "node:crypto";
import type { ActionTrace } from "../../../../shared/actions/action-request.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ActionRegistry } from "../../services/action-registry/action-registry.ts";
import type { ActionResult } from "../../services/action-registry/action-result.ts";
import {
  registerRunPublisher,
  unregisterRunPublisher,
} from "../../services/action-registry/run-publishers.ts";
import type { ReceiptStore } from "../../services/receipts/receipt-store.ts";
import { BLOCK_PREVIEW_TRACE } from "./block-preview-trace.ts";
import type { RendererInvocation, TracedActionId } from "./invoke-traced-renderer-action.ts";
import { RendererActionTrace } from "./renderer-action-trace.ts";
import type { RendererActionTraceConfig } from "./renderer-action-trace-config.ts";
import { saveRendererActionRunReceipt } from "./save-renderer-action-run-receipt.ts";

export interface TracingServices {
  readonly actionRegistry: Pick<ActionRegistry, "invoke">;
  readonly receiptStore: Pick<ReceiptStore, "save">;
  readonly eventBus: Pick<CentralEventBus, "publish">;
}

const TRACE_CONFIGS: Readonly<Record<TracedActionId, RendererActionTraceConfig>> = {
  "block.previewAiMetadata": BLOCK_PREVIEW_TRACE,
};

/** Runs an action and leaves the same record as if an agent had called it, in a run of one step. */
export async function traceRendererAction(
  { actionRegistry, receiptStore, eventBus }: TracingServices,
  invocation: RendererInvocation & { readonly actionId: TracedActionId },
): Promise<{ readonly result: ActionResult; readonly trace?: ActionTrace }> {
  const { actionId, payload, ctx, surface } = invocation;
  const config = TRACE_CONFIGS[actionId];
  const trace = new RendererActionTrace(eventBus, actionId, config);
  const { runId } = trace;
  const startedAt = Date.now();
  const input = config.sanitizeInput(payload);
  const result = await withPublisher(trace, async () => {
    trace.start(input, startedAt);
    return invokeOrFail(actionRegistry, invocation, runId);
  });
  const completedAt = Date.now();
  const domainError = result.success ? config.domainError(result.data) : undefined;
  trace.end(result, domainError, Math.max(0, completedAt - startedAt));
  const isSaved = await saveRendererActionRunReceipt(receiptStore, {
    runId,
    ctx,
    surface,
    startedAt,
    completedAt,
    input,
    succeeded: result.success && !domainError,
    result: result.success ? { ...result, data: config.sanitizeOutput(result.data) } : result,
  });
  return { result, ...(isSaved && { trace: { runId, invocationId: result.execution.executionId } }) };
}

// While the action runs, whatever the registry decides and asks about it belongs to the run.
async function withPublisher<Result>(
  { runId, publisher }: RendererActionTrace,
  work: () => Promise<Result>,
): Promise<Result> {
  registerRunPublisher(runId, publisher);
  try {
    return await work();
  } finally {
    unregisterRunPublisher(runId);
  }
}

async function invokeOrFail(
  actionRegistry: TracingServices["actionRegistry"],
  { actionId, payload, ctx, surface, abortSignal }: RendererInvocation,
  runExecutionId: string,
): Promise<ActionResult> {
  const startedAt = Date.now();
  try {
    return await actionRegistry.invoke(actionId, payload, ctx, { surface, runExecutionId, abortSignal });
  } catch (thrown) {
    const message = messageOf(thrown);
    const timestamp = Date.now();
    return {
      success: false,
      error: { type: "execution", message, cause: new Error(message, { cause: thrown }) },
      gate: "execution",
      execution: {
        executionId: randomUUID(),
        actionId,
        actorId: ctx.actorId,
        actorType: ctx.type,
        durationMs: timestamp - startedAt,
        timestamp,
      },
    };
  }
}
