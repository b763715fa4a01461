/*
 * Turns a log record into file text, either as one JSON object or as a heading line with the
 * fields below it. The caller supplies the time, so the same record can carry the same time in
 * several files. Both forms pass through serialize, which puts a note in place of values that JSON
 * can't express.
 */
import { localDate } from "../../logging/local-date.ts";

export interface EventLogRecord {
  readonly level: "debug" | "info" | "warn" | "error";
  readonly message: string;
  readonly fields: Record<string, unknown>;
}

/**
 * Node's timers link to one another in a circle, which would make JSON.stringify throw for the
 * whole record.
 */
const TIMER_CLASSES: ReadonlySet<string> = new Set(["Timeout", "TimersList", "Immediate"]);
const TIMER_MEMBERS: ReadonlySet<string> = new Set(["_idlePrev", "_idleNext", "_timer", "_handle"]);

/** Several lines of JSON. */
export function toJsonRecord({ level, message, fields }: EventLogRecord, time: Date): string {
  return `${serialize({ timestamp: localTimestamp(time), level, message, ...fields })}\n`;
}

/** A readable line, followed by the record's fields. */
export function toTextRecord({ level, message, fields }: EventLogRecord, time: Date): string {
  return `[${localTimestamp(time)}] ${level.toUpperCase()}: ${message}\n${serialize(fields)}\n`;
}

/**
 * Local time with padded milliseconds: 7 ms after 09:05:02 ends in "09:05:02.007".
 */
function localTimestamp(time: Date): string {
  const timeOfDay = time.toTimeString().slice(0, "HH:mm:ss".length);
  return `${localDate(time)} ${timeOfDay}.${String(time.getMilliseconds()).padStart(3, "0")}`;
}

function serialize(value: unknown): string {
  try {
    return JSON.stringify(value, loggable, 2);
  } catch (error) {
    return `[Serialization Error: ${error instanceof Error && error.message ? error.message : "Unknown"}]`;
  }
}

/**
 * JSON.stringify calls this for each member and then descends into what it returns, so errors and
 * timers are also replaced deep inside a payload.
 */
function loggable(name: string, value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (TIMER_MEMBERS.has(name) || TIMER_CLASSES.has(value.constructor?.name)) {
    return "[Circular/Timer Reference]";
  }
  // JSON alone would write an error as an empty record.
  return value instanceof Error ? { ...value, message: value.message, stack: value.stack } : value;
}
