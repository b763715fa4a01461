import { ImportV2EventType } from "../../../../../../shared/channels/import.ts";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";
import type { BusEvent } from "../../../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../../../core/event-bus/central-event-bus.ts";

const COMPLETED: readonly string[] = [
  ImportV2EventType.OPERATION_COMPLETED,
  ImportV2EventType.UPDATE_OPERATION_COMPLETED,
];
const FAILED: readonly string[] = [
  ImportV2EventType.OPERATION_FAILED,
  ImportV2EventType.UPDATE_OPERATION_FAILED,
];

/** Gives what is told of the import's completion. Fails when the import does, and when nobody waits any more. */
export function waitForImportCompletion(
  bus: Pick<CentralEventBus, "subscribe">,
  importId: string,
  taskId: string | undefined,
  signal: AbortSignal,
): Promise<PlainRecord> {
  const { promise, resolve, reject } = Promise.withResolvers<PlainRecord>();
  const unsubscribe = bus.subscribe(({ type, data }: BusEvent) => {
    if (!isRecord(data) || data.importId !== importId || !isOfTask(data, taskId)) return;
    if (COMPLETED.includes(type)) resolve(data);
    if (FAILED.includes(type)) reject(new Error(`Import failed: ${reasonOf(data)}`));
  });
  const stop = () => reject(signal.reason);
  signal.addEventListener("abort", stop);
  if (signal.aborted) stop();
  return promise.finally(() => {
    unsubscribe();
    signal.removeEventListener("abort", stop);
  });
}

function isOfTask({ correlation }: PlainRecord, taskId: string | undefined): boolean {
  return !taskId || (isRecord(correlation) && correlation.scheduleTaskId === taskId);
}

function reasonOf({ error }: PlainRecord): string {
  return isRecord(error) && typeof error.message === "string" && error.message
    ? error.message
    : "no reason was given";
}
