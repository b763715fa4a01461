import type { WorkerLogRecord } from "../../../../shared/logging/worker-log-record.ts";
import { isRecord } from "../../../../shared/values.ts";

/** What a worker script answers: the result, and what it logged meanwhile. */
export interface WorkerResultEnvelope<Result = unknown> {
  readonly data: Result;
  readonly _workerLogs: readonly WorkerLogRecord[];
}

/** A log record of which only level and message are certain. */
export type ReceivedLogRecord = Partial<WorkerLogRecord> &
  Pick<WorkerLogRecord, "message"> & { level: string };

export interface TaskFailure {
  readonly message: string;
  readonly stack?: string;
}

/** A worker may also answer with its bare result. */
export function normalizeWorkerResult(answer: unknown): { result: unknown; logRecords: ReceivedLogRecord[] } {
  if (!isRecord(answer)) return { result: answer, logRecords: [] };
  const { _workerLogs } = answer;
  return {
    result: "data" in answer ? answer.data : answer,
    logRecords: Array.isArray(_workerLogs) ? _workerLogs.filter(isLogRecord) : [],
  };
}

export function isLogRecord(value: unknown): value is ReceivedLogRecord {
  return isRecord(value) && typeof value.level === "string" && typeof value.message === "string";
}

/** Makes the best of whatever a worker threw. */
export function describeTaskFailure(error: unknown): TaskFailure {
  if (!isRecord(error)) return { message: String(error) };
  const { message, error: reason, stack } = error;
  const text = [message, reason].find((candidate) => typeof candidate === "string") ?? textOf(error);
  return { message: text as string, ...(typeof stack === "string" && { stack }) };
}

function textOf(value: object): string {
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}
