/*
 * Copies data and metadata into sendable form, then measures the data as JSON and puts a summary
 * in its place when it exceeds the threshold. The copy comes first because JSON.stringify throws
 * on bigint values and cycles, which toSendable turns into strings. Approvals skip the measuring
 * and keep their full data.
 */
import { OTelLoggerFactory } from "../../logging/otel-logger-factory.ts";
import type { BusEvent, BusEventMetadata } from "../bus-event.ts";
import { toSendable } from "../sendable.ts";
import { isApproval } from "./event-traits.ts";

const SUMMARY_KEYS = 10;

const logger = OTelLoggerFactory.getLogger("kestrune.event-bus.renderer-router");

/** Makes an event fit for the window without touching the one that other consumers of the bus see. */
export function transformEvent(event: BusEvent, payloadSizeThreshold: number): BusEvent {
  const data = toSendable(event.data);
  return {
    ...event,
    data: isApproval(event) ? data : compress(event.type, data, payloadSizeThreshold),
    ...(event.metadata && { metadata: toSendable(event.metadata) as BusEventMetadata }),
  };
}

function compress(eventType: string, data: unknown, threshold: number): unknown {
  if (data === undefined || data === null) return data;
  const size = JSON.stringify(data).length;
  // A size equal to the threshold still passes: with 10,000, the first length to be summarised is
  // 10,001.
  if (size <= threshold) return data;
  logger.warn(`[RendererRouter] Too long for the window, sending a summary: ${eventType}`, { size });
  const { id, type, timestamp } = data as Record<string, unknown>;
  return {
    _compressed: true,
    _originalSize: size,
    summary: summarise(data),
    ...(id !== undefined && { id }),
    ...(type !== undefined && { type }),
    ...(timestamp !== undefined && { timestamp }),
  };
}

function summarise(data: unknown): unknown {
  if (Array.isArray(data)) {
    return { type: "array", length: data.length, first: data[0], last: data.at(-1) };
  }
  if (typeof data !== "object" || data === null) return data;
  const keys = Object.keys(data);
  // For 25 fields this gives the first 10 names and a keyCount of 25, but no values.
  return { type: "object", keys: keys.slice(0, SUMMARY_KEYS), keyCount: keys.length };
}
