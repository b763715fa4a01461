import { inspect } from "node:util";
import { type SerializedError, serializeError } from "../../../../../shared/logging/serialize-error.ts";

export type WorkerFailureCategory = "worker.oom" | "worker.transport";

interface FailureDetails {
  readonly code?: unknown;
  readonly details?: unknown;
  readonly cause?: unknown;
  readonly memoryTelemetry?: unknown;
}

const LONGEST_TEXT_CHARS = 8 * 1024;
const OUT_OF_MEMORY = /out of memory|reached heap limit|allocation failed/i;
const NOT_TRANSFERABLE = /datacloneerror|could not be cloned|structured clone|serialization error/i;

/** However an import's thread failed, this is what is thrown. */
export class WorkerExecutionError extends Error {
  declare readonly code?: string;
  /** Those of an `ImportError`. */
  declare readonly details?: unknown;
  /** The last stage that the worker reported. */
  declare readonly lastStage?: string;
  declare readonly failureCategory?: WorkerFailureCategory;
  declare readonly memoryTelemetry?: unknown;
}

export function normalizeWorkerError(error: unknown, lastStage?: string): WorkerExecutionError {
  if (error instanceof WorkerExecutionError) return error;
  if (error instanceof Error) return decorateWorkerError(error, lastStage);
  const { message, name, type, stack, code } = serializeError(error);
  const substitute = new Error(message || "Worker execution failed");
  substitute.name = name ?? (type || "WorkerExecutionError");
  return decorateWorkerError(Object.assign(substitute, { ...(stack && { stack }), code }), lastStage);
}

function decorateWorkerError(error: Error & FailureDetails, lastStage?: string): WorkerExecutionError {
  const { message, name, stack, code, details, cause, memoryTelemetry } = error;
  const failureCategory = classifyWorkerFailure(error);
  const decorated = new WorkerExecutionError(message || name || "Worker execution failed");
  decorated.name = name || "Error";
  return Object.assign(decorated, {
    ...(stack && { stack }),
    ...(code !== undefined && { code: String(code) }),
    ...(details !== undefined && { details }),
    ...(cause !== undefined && { cause }),
    ...(lastStage && { lastStage }),
    ...(failureCategory && { failureCategory }),
    ...(memoryTelemetry !== undefined && { memoryTelemetry }),
  });
}

export function classifyWorkerFailure(error: Error & FailureDetails): WorkerFailureCategory | undefined {
  const { name, code, message } = error;
  const text = [name, code, message].filter(Boolean).join(" ");
  if (code === "ERR_WORKER_OUT_OF_MEMORY" || OUT_OF_MEMORY.test(text)) return "worker.oom";
  const isUntransferable = name === "DataCloneError" || code === "ERR_WORKER_UNSERIALIZABLE_ERROR";
  if (isUntransferable || NOT_TRANSFERABLE.test(text)) return "worker.transport";
  return undefined;
}

/** The error as it is logged. */
export function serializeWorkerError(error: unknown): SerializedError & { readonly category?: string } {
  const serialized = serializeError(error);
  const rendering = serialized.inspect ?? inspect(error, { depth: 2 });
  const isTelling = serialized.message !== "" && serialized.message !== "[object Object]";
  const category =
    error instanceof Error
      ? ((error as WorkerExecutionError).failureCategory ?? classifyWorkerFailure(error))
      : undefined;
  return {
    ...serialized,
    message: shorten(isTelling ? serialized.message : rendering),
    ...(serialized.stack && { stack: shorten(serialized.stack) }),
    ...(serialized.inspect && { inspect: shorten(serialized.inspect) }),
    ...(category && { category }),
  };
}

function shorten(text: string): string {
  return text.slice(0, LONGEST_TEXT_CHARS);
}
