/*
 * Flattens a bus event into the record sent on one stream channel. Fields common to all channels
 * come from the event and its data, and a table picks the function that adds those of the given
 * channel. Data arrives untyped and under several naming schemes, so the small read functions
 * answer undefined for a value of the wrong type, and `??` then tries the next name. What stays
 * undefined at the end is left out of the record.
 */
import {
  type StreamError,
  type StreamPayload,
  StreamRendererChannel,
} from "../../../../shared/channels/stream.ts";
import type { BusEvent } from "./bus-event.ts";
import { toSendable } from "./sendable.ts";

type Fields = Record<string, unknown>;
type DescribeStep = (data: Fields, event: BusEvent) => Partial<StreamPayload>;

/**
 * Typed as a full Record, so a channel added to StreamRendererChannel does not compile until it
 * has an entry here.
 */
const STEPS: Record<StreamRendererChannel, DescribeStep> = {
  [StreamRendererChannel.ORCHESTRATION_STARTED]: () => ({}),
  [StreamRendererChannel.ORCHESTRATION_TOKEN]: describeText,
  [StreamRendererChannel.ORCHESTRATION_COMPLETE]: describeCompletion,
  [StreamRendererChannel.ORCHESTRATION_ERROR]: describeFailure,
  [StreamRendererChannel.AGENT_CHUNK]: describeText,
  [StreamRendererChannel.AGENT_REASONING]: describeText,
  [StreamRendererChannel.AGENT_TOOL_CALL]: describeToolCall,
  [StreamRendererChannel.AGENT_TOOL_RESULT]: describeToolResult,
  [StreamRendererChannel.AGENT_COMPLETE]: describeCompletion,
  [StreamRendererChannel.AGENT_ERROR]: describeFailure,
  [StreamRendererChannel.AGENT_ABORTED]: (data) => ({ terminalReason: readString(data.terminalReason) }),
  [StreamRendererChannel.EXTERNAL_AGENT_CHUNK]: describeText,
};

/** The flat record that the window's listeners of this channel get. */
export function toStreamPayload(event: BusEvent, channel: StreamRendererChannel): StreamPayload {
  // Data that is no plain record, such as a string or an array, counts as empty; the event still
  // yields its execution and timestamp.
  const data = readRecord(event.data) ?? {};
  const executionId = streamExecutionId(event, data);
  // The step's fields are spread last and would win over a common field of the same name. Values
  // passed on unread, such as args, result or usage, become sendable only through this call.
  const payload = toSendable({
    executionId,
    taskId: readString(data.taskId) ?? executionId,
    timestamp: event.timestamp,
    seq: readNumber(data.seq),
    partId: readString(data.partId),
    ...STEPS[channel](data, event),
  }) as StreamPayload;
  return Object.fromEntries(
    Object.entries(payload).filter(([, value]) => value !== undefined),
  ) as unknown as StreamPayload;
}

// The envelope of an external agent's event may belong to another execution than its run.
function streamExecutionId(event: BusEvent, data: Fields): string | undefined {
  const own = readString(data.executionId);
  // For other events the envelope wins, and the id in the data only fills a gap.
  if (!event.type.startsWith("agent.external.")) return event.executionId ?? own;
  return (
    own ??
    readString(readRecord(data.refs)?.executionId) ??
    readString(readRecord(data.metadata)?.executionId) ??
    event.executionId
  );
}

function describeText(data: Fields): Partial<StreamPayload> {
  return { token: readString(data.delta) ?? readString(data.token), offset: readNumber(data.offset) };
}

function describeToolCall(data: Fields, event: BusEvent): Partial<StreamPayload> {
  return {
    toolName: readString(data.toolName),
    toolCallId: toolCallId(data, event, "tool-call"),
    args: data.args,
  };
}

/**
 * Results come with plain or with dotted names. Plain ones win for the name, result, success and
 * duration, dotted ones for the call id and the error. Without either success field, isError is
 * inverted: true gives success false, while a missing isError leaves success out instead of
 * claiming an outcome.
 */
function describeToolResult(data: Fields, event: BusEvent): Partial<StreamPayload> {
  const isError = readBoolean(data.isError);
  const message = readString(data["kestrune.tool.error_message"]);
  return {
    toolName: readString(data.toolName) ?? readString(data["gen_ai.tool.name"]),
    toolCallId: readString(data["gen_ai.tool.call.id"]) ?? toolCallId(data, event, "tool-result"),
    result: data.result ?? data["gen_ai.tool.call.result"],
    success:
      readBoolean(data.success) ??
      readBoolean(data["kestrune.tool.success"]) ??
      (isError === undefined ? undefined : !isError),
    durationMs: readNumber(data.durationMs) ?? readNumber(data["kestrune.tool.duration_ms"]),
    error:
      message === undefined
        ? readError(data.error)
        : { message, code: readString(data["kestrune.tool.error_type"]) },
  };
}

function describeCompletion(data: Fields): Partial<StreamPayload> {
  return {
    finalContent: readString(data.finalText) ?? readString(data.finalContent) ?? readString(data.content),
    ir: data.ir,
    usage: data.usage,
    finishReason: readString(data.finishReason),
    stopCondition: readString(data.stopCondition),
    terminalReason: readString(data.terminalReason),
    durationMs: readNumber(data.durationMs),
  };
}

function describeFailure(data: Fields): Partial<StreamPayload> {
  return {
    error: readError(data.error) ?? readDiagnostic(data),
    willRetry: readBoolean(data.willRetry),
    terminalReason: readString(data.terminalReason),
  };
}

/**
 * The text "timeout" becomes { message: "timeout" }. A record keeps its other fields, and its
 * message is read by name because a spread skips the non-enumerable message of an Error object.
 */
function readError(error: unknown): StreamError | undefined {
  if (typeof error === "string") return { message: error };
  const fields = readRecord(error);
  return fields && { ...fields, message: readString(fields.message) ?? "Unknown error" };
}

// External agent programs report a failure as a diagnosis instead of an error.
function readDiagnostic(data: Fields): StreamError | undefined {
  const code = readString(data.diagnosticCode);
  // A code without detail serves as the message as well; with neither, there is no error to
  // report.
  const message = readString(data.detail) ?? code;
  if (message === undefined) return undefined;
  return { message, code, retryable: readBoolean(data.recoverable), nextAction: readString(data.nextAction) };
}

/**
 * Falls back to the prefix and the event's timestamp, so the id is a string even when the data
 * names none.
 */
function toolCallId(data: Fields, event: BusEvent, prefix: string): string {
  return (
    readString(data.toolCallId) ??
    readString(data.vendorCallId) ??
    readString(data.vendorItemId) ??
    `${prefix}:${event.timestamp}`
  );
}

function readRecord(value: unknown): Fields | undefined {
  return typeof value === "object" && value !== null && !Array.isArray(value) ? (value as Fields) : undefined;
}

function readString(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

function readBoolean(value: unknown): boolean | undefined {
  return typeof value === "boolean" ? value : undefined;
}

/**
 * Number.isFinite converts nothing: "5" is refused like NaN and Infinity, while 0 is kept.
 */
function readNumber(value: unknown): number | undefined {
  return Number.isFinite(value) ? (value as number) : undefined;
}
