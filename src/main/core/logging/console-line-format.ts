import { styleText } from "node:util";
import { toJsonText } from "../../../../shared/logging/json-text.ts";
import { localDate } from "./local-date.ts";
import type { LineFormat, LogEntry } from "./log-transport.ts";
import type { LogAttributes } from "./named-logger.ts";
import { truncateConsoleValue, truncateLogValue } from "./truncate-log-value.ts";

export const LOG_COLORS = {
  error: "red",
  warn: "yellow",
  info: "cyan",
  debug: "green",
  verbose: "blue",
  silly: "gray",
} as const;

const HIDDEN_FIELDS: ReadonlySet<string> = new Set([
  "subsystem",
  "scope",
  "scopeName",
  "functionName",
  "service.name",
  "service.version",
  "deployment.environment",
  "traceId",
  "spanId",
  "traceFlags",
  "splat",
]);

const TRACE_PREFIX_CHARS = 8;

/** The console's line: time, level, component, trace, message and what else the entry carries. */
export function consoleLineFormat({ colorize }: { colorize: boolean }): LineFormat {
  return (entry) => {
    const { scopeName, subsystem, traceId } = entry.attributes;
    const paint = painterOf(entry.level, colorize);
    const component = scopeName || subsystem || "kestrune";
    const trace = traceId ? ` [trace:${String(traceId).slice(0, TRACE_PREFIX_CHARS)}]` : "";
    const extra = Object.entries(entry.attributes).filter(
      ([name, value]) => !HIDDEN_FIELDS.has(name) && value !== undefined && value !== null,
    );
    return (
      `${timeOfDay(entry)} [${paint(entry.level)}] [${component}]${trace} ${paint(entry.message)}` +
      fieldsText(Object.fromEntries(extra), truncateConsoleValue)
    );
  };
}

export const legacyConsoleFormat: LineFormat = consoleLineFormat({ colorize: true });

/** The line of a logger that was given no format: with colours for a console, with the date elsewhere. */
export function shortLineFormat(serviceName: string, target: "console" | "other"): LineFormat {
  return (entry) => {
    const paint = painterOf(entry.level, target === "console");
    const time =
      target === "console" ? timeOfDay(entry) : `${localDate(dateOf(entry.timestamp))} ${timeOfDay(entry)}`;
    return (
      `${time} [${paint(entry.level)}] [${serviceName}] ${paint(entry.message)}` +
      fieldsText(entry.attributes, truncateLogValue)
    );
  };
}

function fieldsText(fields: LogAttributes, shorten: (fields: LogAttributes) => unknown): string {
  return Object.keys(fields).length > 0 ? ` ${toJsonText(shorten(fields))}` : "";
}

function painterOf(level: string, colorize: boolean): (text: string) => string {
  const color = LOG_COLORS[level as keyof typeof LOG_COLORS];
  if (!colorize || !color) return (text) => text;
  return (text) => styleText(color, text, { validateStream: false });
}

function timeOfDay({ timestamp }: LogEntry): string {
  return dateOf(timestamp).toTimeString().slice(0, "HH:mm:ss".length);
}

function dateOf(timestamp: string | undefined): Date {
  return timestamp ? new Date(timestamp) : new Date();
}
