/*
 * Turns a log entry into an OpenTelemetry-shaped record and attaches both the record and its JSON
 * text to that same entry. Trace and span ids move to the top level, error and code are translated
 * into exception.* and code.* attributes, and other fields pass through under their own names. The
 * process and service are described in the resource.
 */
import { toJsonText } from "../../../../shared/logging/json-text.ts";
import { severityOf } from "./log-level.ts";
import type { LogEntry } from "./log-transport.ts";
import type { LogAttributes } from "./named-logger.ts";

export interface InstrumentationScope {
  readonly name: string;
  readonly version: string;
}

export interface OtelRecordFormatConfig {
  readonly serviceName: string;
  readonly serviceVersion?: string;
  readonly environment?: string;
  readonly instrumentationScope?: InstrumentationScope;
}

/** A log entry in the shape that OpenTelemetry gives log records. */
export interface OtelLogRecord {
  readonly timestamp: string;
  readonly severityNumber: number;
  readonly severityText: string;
  readonly body: string;
  readonly attributes?: LogAttributes;
  readonly resource: { readonly attributes: LogAttributes };
  readonly instrumentationScope?: InstrumentationScope;
  readonly traceId?: string;
  readonly spanId?: string;
}

/** Attaches to the entry its OpenTelemetry record and that record's JSON text. */
export function formatOtelRecord(entry: LogEntry, config: OtelRecordFormatConfig): void {
  // Taken out here so that the ids do not show up a second time among the attributes.
  const { traceId, spanId, ...fields } = entry.attributes;
  const attributes = attributesOf(fields);
  const severity = severityOf(entry.level);
  // Spreading false or an empty object adds no key, so parts without a value are absent instead of
  // null. An id given as the number 12 becomes the text "12".
  entry.otelRecord = {
    timestamp: entry.timestamp || new Date().toISOString(),
    severityNumber: severity.number,
    severityText: severity.text,
    body: entry.message,
    ...(Object.keys(attributes).length > 0 && { attributes }),
    resource: { attributes: resourceOf(config) },
    ...(config.instrumentationScope && { instrumentationScope: config.instrumentationScope }),
    ...(traceId ? { traceId: String(traceId) } : {}),
    ...(spanId ? { spanId: String(spanId) } : {}),
  };
  entry.text = toJsonText(entry.otelRecord);
}

function attributesOf({ error, code, ...others }: LogAttributes): LogAttributes {
  const attributes: LogAttributes = {};
  if (error instanceof Error) {
    attributes["exception.type"] = error.name;
    attributes["exception.message"] = error.message;
    attributes["exception.stacktrace"] = error.stack;
  }
  // Only an object is split into code.* attributes, and falsy members such as a lineno of 0 are
  // skipped. A code of another kind, like "ENOENT", is left out.
  if (typeof code === "object" && code !== null) {
    for (const name of ["namespace", "function", "filepath", "lineno"] as const) {
      const value = (code as LogAttributes)[name];
      if (value) attributes[`code.${name}`] = value;
    }
  }
  // An error that is no Error instance, such as a plain text, keeps its own name.
  if (error !== undefined && !(error instanceof Error)) attributes.error = error;
  // Assigned last, so a caller's field named like a derived one, say "exception.type", replaces
  // it.
  return Object.assign(attributes, others);
}

function resourceOf({ serviceName, serviceVersion, environment }: OtelRecordFormatConfig): LogAttributes {
  const host = process.env.HOSTNAME;
  return {
    "service.name": serviceName,
    ...(serviceVersion && { "service.version": serviceVersion }),
    ...(environment && { "deployment.environment": environment }),
    "process.pid": process.pid,
    ...(host && { "host.name": host }),
  };
}
