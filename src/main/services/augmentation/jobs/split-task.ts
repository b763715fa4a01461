import { randomUUID } from "node:crypto";
import { isRecord } from "../../../../../shared/values.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { AugmentationJobDb, AugmentationTask } from "./augmentation-job-db.ts";

/** Either a list of records, or named values with such a list among them. */
interface SplittablePayload {
  readonly records: readonly unknown[];
  /** The payload of a task that does only these. */
  readonly withRecords: (records: readonly unknown[], isFirst: boolean) => unknown;
}

/** How many records a task is about. One that can't be split counts as one. */
export function countRecords({ payloadJson }: Pick<AugmentationTask, "payloadJson">): number {
  try {
    return readPayload(payloadJson)?.records.length ?? 1;
  } catch {
    return 1;
  }
}

/** Puts two smaller tasks in the place of one that is too large. Where the payload has no records, nothing replaces it. */
export function splitTask(
  jobDb: AugmentationJobDb,
  task: AugmentationTask,
  factor: number,
  logger: NamedLogger,
): void {
  const { taskId, sequence, maxAttempts } = task;
  let payload: SplittablePayload | undefined;
  try {
    payload = readPayload(task.payloadJson);
  } catch (error) {
    const details = { taskId, error: messageOf(error) };
    logger.warn("[augmentation-framework] splitTask failed to parse payload", details);
  }
  const { records = [], withRecords } = payload ?? {};
  const firstCount = Math.ceil(records.length * factor);
  const parts = [records.slice(0, firstCount), records.slice(firstCount)].flatMap((part, index) =>
    part.length === 0
      ? []
      : [
          {
            taskId: randomUUID(),
            sequence: sequence + index,
            payloadJson: JSON.stringify(withRecords?.(part, index === 0)),
            // With fewer, the end of the process in the middle of a part would lose it.
            maxAttempts,
          },
        ],
  );
  jobDb.splitTask(taskId, parts);
}

function readPayload(payloadJson: string): SplittablePayload | undefined {
  const payload: unknown = JSON.parse(payloadJson);
  if (Array.isArray(payload)) return { records: payload, withRecords: (records) => records };
  if (!isRecord(payload) || !Array.isArray(payload.records)) return undefined;
  const { deleteGuids, ...rest } = payload;
  return {
    records: payload.records,
    // What is to be deleted is deleted once, before anything new is written.
    withRecords: (records, isFirst) => ({ ...rest, ...(isFirst && { deleteGuids }), records }),
  };
}
