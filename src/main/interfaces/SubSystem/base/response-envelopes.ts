import { randomUUID } from "node:crypto";
import { EncodedAnswer } from "../../../../../shared/encoded-answer.ts";
import { isRecord } from "../../../../../shared/values.ts";
import type { ResponseMode } from "../channel-config/subsystem-channel-config.ts";
import type { IpcRequestContext } from "./ipc-handler.ts";
import { type IpcError, SubSystemError } from "./sub-system-error.ts";

export interface IpcMetadata {
  executionTime: number;
  timestamp: number;
  source: string;
  channelName: string;
  responseMode: ResponseMode;
  correlationId: string;
}

interface DirectResponseFields {
  /** The channel's name. */
  type: string;
  executionId: string;
  metadata: IpcMetadata;
  timestamp: number;
  source: string;
}

/** The answer on a direct channel. */
export type DirectResponse<Data = unknown> = DirectResponseFields &
  ({ success: true; data: Data } | { success: false; error: IpcError });

/** The immediate answer on an asynchronous channel; the outcome follows as the channel's events. */
export interface AsyncAcknowledgment {
  /** The channel's name. */
  type: string;
  accepted: boolean;
  taskId: string;
  executionId: string;
  message: string;
  metadata: IpcMetadata;
  timestamp: number;
  /** Milliseconds. */
  estimatedCompletionTime?: number;
  error?: IpcError;
  source?: string;
  /** Whatever else the handler's result holds. */
  [field: string]: unknown;
}

/** Wraps a direct channel's result, unless the handler built its own envelope. */
export function respond(result: unknown, context: IpcRequestContext): unknown {
  if (isFormattedResponse(result)) return result;
  const envelope = {
    type: context.channelName,
    success: true as const,
    executionId: context.executionId,
    metadata: createIpcMetadata(context),
    timestamp: Date.now(),
    source: context.metadata.source,
  };
  if (result instanceof EncodedAnswer) return wrapEncoded(result, envelope);
  return { ...envelope, data: result } satisfies DirectResponse;
}

/** Puts the envelope around data that another thread has encoded. */
function wrapEncoded({ json }: EncodedAnswer, envelope: object): EncodedAnswer {
  const rest = JSON.stringify(envelope).slice(1);
  return new EncodedAnswer(Buffer.concat([Buffer.from('{"data":'), json, Buffer.from(`,${rest}`)]));
}

export function acknowledge(
  result: unknown,
  context: IpcRequestContext,
  estimatedDurationMs: number | undefined,
): AsyncAcknowledgment {
  const { channelName, taskId, executionId } = context;
  const own = (isRecord(result) ? result : {}) as Partial<AsyncAcknowledgment>;
  const accepted = own.accepted !== false;
  const defaultMessage = accepted ? `Processing ${channelName} request` : `${channelName} request rejected`;
  return {
    ...own,
    type: channelName,
    accepted,
    taskId: own.taskId ?? taskId,
    executionId: own.executionId ?? own.taskId ?? executionId,
    estimatedCompletionTime: estimatedDurationMs,
    message: own.message || defaultMessage,
    metadata: createIpcMetadata(context),
    timestamp: Date.now(),
  };
}

/** The failure form of the channel's envelope. Only a subsystem's own errors show their code and details. */
export function respondWithFailure(
  error: unknown,
  context: IpcRequestContext,
): DirectResponse | AsyncAcknowledgment {
  const isExpected = error instanceof SubSystemError;
  const message = error instanceof Error ? error.message : String(error);
  const failure = {
    type: context.channelName,
    error: {
      code: isExpected ? error.code : "UNKNOWN_ERROR",
      message,
      details: isExpected ? error.details : {},
    },
    executionId: context.executionId,
    metadata: createIpcMetadata(context),
    timestamp: Date.now(),
    source: context.metadata.source,
  };
  return context.metadata.responseMode === "async"
    ? { ...failure, accepted: false, taskId: context.taskId, message }
    : { ...failure, success: false };
}

function isFormattedResponse(value: unknown): boolean {
  if (!isRecord(value) || typeof value.success !== "boolean") return false;
  const hasTimedMeta = isRecord(value.meta) && "timestamp" in value.meta;
  return hasTimedMeta || ("type" in value && "metadata" in value) || "data" in value;
}

function createIpcMetadata({ channelName, metadata }: IpcRequestContext): IpcMetadata {
  return {
    executionTime: 0,
    timestamp: Date.now(),
    source: metadata.source,
    channelName,
    responseMode: metadata.responseMode,
    correlationId: randomUUID(),
  };
}
