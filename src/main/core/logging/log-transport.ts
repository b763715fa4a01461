import type { LogLevel } from "./log-level.ts";
import type { LogAttributes } from "./named-logger.ts";
import type { OtelLogRecord } from "./otel-log-record.ts";

export interface LogEntry {
  /** ISO 8601. */
  readonly timestamp?: string;
  readonly level: string;
  readonly message: string;
  readonly attributes: LogAttributes;
  otelRecord?: OtelLogRecord;
  /** The record as one line of JSON. */
  text?: string;
}

export type LineFormat = (entry: LogEntry) => string;

/** Where log entries end up: the console, or a set of files. */
export interface LogTransport {
  level?: LogLevel;
  format?: LineFormat;
  /** Calls back in every case, so that a broken transport never holds up the others. */
  log(entry: LogEntry, callback?: () => void): void;
  /** Resolves when everything logged so far is written. */
  close?(): Promise<void>;
}
