import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AugmentationOperation, OperationRunResult } from "./augmentation-operation.ts";
import type { ImportOperationCompleted } from "./import-operation-completed.ts";

/** The vault takes on another embedding model. */
const SWITCH_IN_PROGRESS = "switch-in-progress";

/** Never fails: one operation must not keep the others from their work. What the gate refuses is skipped. */
export async function runOperation(
  operation: AugmentationOperation,
  describe: () => Promise<ImportOperationCompleted>,
  logger: NamedLogger,
): Promise<OperationRunResult> {
  let details: object = { operation: operation.name };
  try {
    const event = await describe();
    details = { ...details, importId: event.importId, vaultId: event.vaultId };
    const gate = await operation.shouldRun(event);
    const result: OperationRunResult = gate.ok
      ? await operation.execute(event)
      : { status: "skipped", reason: gate.reason };
    const { cause, ...outcome } = { cause: undefined, ...result };
    logger.info("Augmentation operation ended", { event: "operation-result", ...details, ...outcome });
    return result;
  } catch (cause) {
    const error = messageOf(cause);
    logger.error("Augmentation operation failed", { event: "operation-failed", ...details, error });
    return { status: "failed", reason: "operation-threw", cause };
  }
}

/** Whether there is nothing to derive, now or later. */
export function isNeedless(result: OperationRunResult): boolean {
  return result.status === "skipped" && result.reason !== SWITCH_IN_PROGRESS;
}
