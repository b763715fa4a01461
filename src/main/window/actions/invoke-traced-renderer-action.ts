import type { ActionSurface } from "../../../../shared/actions/action-capabilities.ts";
import type { ActionTrace } from "../../../../shared/actions/action-request.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import type { ActionRegistry } from "../../services/action-registry/action-registry.ts";
import type { ActionResult } from "../../services/action-registry/action-result.ts";
import type { ReceiptStore } from "../../services/receipts/receipt-store.ts";

export interface TraceServices {
  readonly actionRegistry: Pick<ActionRegistry, "invoke">;
  /** Without both of these, actions run untraced. */
  readonly receiptStore?: Pick<ReceiptStore, "save"> | undefined;
  readonly eventBus?: Pick<CentralEventBus, "publish"> | undefined;
}

export interface RendererInvocation {
  readonly actionId: string;
  readonly payload: unknown;
  readonly ctx: ExecutionContext;
  readonly surface: ActionSurface;
  readonly abortSignal?: AbortSignal | undefined;
}

const TRACED_ACTION_IDS = ["block.previewAiMetadata"] as const;
export type TracedActionId = (typeof TRACED_ACTION_IDS)[number];

/** Runs an action for a page. Some leave a record of it. */
export async function invokeTracedRendererAction(
  { actionRegistry, receiptStore, eventBus }: TraceServices,
  invocation: RendererInvocation,
): Promise<{ readonly result: ActionResult; readonly trace?: ActionTrace }> {
  const { payload, ctx, surface, abortSignal } = invocation;
  const actionId = TRACED_ACTION_IDS.find((id) => id === invocation.actionId);
  if (!actionId || !eventBus || !receiptStore) {
    const options = { surface, abortSignal };
    return { result: await actionRegistry.invoke(invocation.actionId, payload, ctx, options) };
  }
  const { traceRendererAction } = await import("./trace-renderer-action.ts");
  return traceRendererAction({ actionRegistry, receiptStore, eventBus }, { ...invocation, actionId });
}
