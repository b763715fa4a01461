/*
 * Renders bus events as console text, either as one line or as an indented block. Log entries take
 * a path of their own, with emoji and colour chosen by their level; other events get the emoji
 * from their type and the colour from severity and type. The configuration decides which parts
 * appear, and event payloads pass through redactedData before they are turned into text. Painting
 * comes last and wraps the finished text as a whole. Apart from the configuration, the formatter
 * keeps just its creation time, the zero point of relative timestamps.
 */
import { OlderEventType } from "../../../../shared/channels/older-events.ts";
import type { BusEvent } from "./bus-event.ts";
import { redactedData } from "./confidential-events.ts";
import type { ConsoleRouterConfig } from "./console-router-config.ts";
import { SSEventType } from "./ss-event-type.ts";

/**
 * The payload of a log event is cast to this without a check, so each field is optional and gets a
 * fallback or is left out when absent.
 */
interface LogEntry {
  level?: string;
  subsystem?: string;
  serviceName?: string;
  message?: string;
  traceId?: string;
  spanId?: string;
  attributes?: unknown;
}

/**
 * ANSI escape sequences; a colour stays in force until the reset.
 */
const COLOR = {
  reset: "\x1b[0m",
  red: "\x1b[31m",
  green: "\x1b[32m",
  yellow: "\x1b[33m",
  blue: "\x1b[34m",
  cyan: "\x1b[36m",
  gray: "\x1b[90m",
} as const;

/**
 * Looked up by the exact type. Older and current names of the same happening stand side by side
 * and share an emoji.
 */
const EVENT_EMOJI: ReadonlyMap<string, string> = new Map<string, string>([
  [OlderEventType.STREAM_STARTED, "🚀"],
  [SSEventType.STREAM_STARTED, "🚀"],
  [OlderEventType.STREAM_CHUNK, "📦"],
  [SSEventType.STREAM_CHUNK, "📦"],
  [OlderEventType.STREAM_COMPLETED, "✅"],
  [SSEventType.STREAM_COMPLETED, "✅"],
  [OlderEventType.ASYNC_OPERATION_COMPLETED, "✅"],
  [OlderEventType.STREAM_ERROR, "❌"],
  [SSEventType.STREAM_ERROR, "❌"],
  [OlderEventType.ERROR, "❌"],
  [OlderEventType.ASYNC_OPERATION_FAILED, "❌"],
  [OlderEventType.CONVERSATION_CREATED, "💬"],
  [OlderEventType.CONVERSATION_UPDATED, "✏️"],
  [OlderEventType.CONVERSATION_DELETED, "🗑️"],
  [OlderEventType.DATASTORE_DELETED, "🗑️"],
  [OlderEventType.DATA_IMPORT_STARTED, "📥"],
  [OlderEventType.DATA_IMPORT_COMPLETED, "✔️"],
  [OlderEventType.DATASTORE_CREATED, "🗄️"],
  [OlderEventType.WARNING, "⚠️"],
  [OlderEventType.INFO, "ℹ️"],
  [OlderEventType.DEBUG, "🐛"],
  [OlderEventType.CRITICAL, "🔥"],
  [OlderEventType.ASYNC_OPERATION_STARTED, "⏳"],
  [SSEventType.LOGGING_LOG_ENTRY, "📝"],
]);

const LEVEL_STYLE: ReadonlyMap<string, { emoji: string; color: string }> = new Map([
  ["error", { emoji: "🔴", color: COLOR.red }],
  ["warn", { emoji: "🟡", color: COLOR.yellow }],
  ["info", { emoji: "🔵", color: COLOR.cyan }],
  ["debug", { emoji: "⚪", color: COLOR.gray }],
]);
/**
 * For levels the map does not know, which includes other spellings such as "WARN". A missing level
 * does not end up here, since it counts as "info".
 */
const OTHER_LEVEL_STYLE = { emoji: "⚪", color: COLOR.reset };

/**
 * The type is matched with regard to case: "STREAM_CHUNK" and "stream:chunk" both count. A payload
 * with a streamId makes an event of any type a streaming one.
 */
export function isStreamingEvent({ type, data }: BusEvent): boolean {
  return (
    type.includes("STREAM") ||
    type.includes("stream:") ||
    (typeof data === "object" && data !== null && "streamId" in data)
  );
}

/** Turns events into the texts that the console shows. */
export class ConsoleEventFormat {
  readonly #config: ConsoleRouterConfig;
  readonly #startedAt = Date.now();

  constructor(config: ConsoleRouterConfig) {
    this.#config = config;
  }

  format(event: BusEvent): string {
    const { compact } = this.#config;
    // A log event without a payload has nothing to read the level or message from and is shown
    // like any other event.
    if (event.type === SSEventType.LOGGING_LOG_ENTRY && event.data) {
      const entry = event.data as LogEntry;
      const { color } = styleOf(entry);
      return this.#paint(color, compact ? this.#logLine(event, entry) : this.#logBlock(event, entry));
    }
    return this.#paint(colorOf(event), compact ? this.#line(event) : this.#block(event));
  }

  #line(event: BusEvent): string {
    const { showMetadata, showData } = this.#config;
    // Optional parts are spread as empty arrays when switched off, so that join leaves no stray
    // blanks.
    return [
      `${emojiOf(event)} ${this.#time(event.timestamp)}[${event.type}]`,
      ...(showMetadata ? [`(${event.correlationId.slice(0, 8)})`] : []),
      ...(showData && event.data ? [this.#preview(redactedData(event))] : []),
    ].join(" ");
  }

  #block(event: BusEvent): string {
    const { showMetadata, showData } = this.#config;
    const emoji = emojiOf(event);
    // The heading carries the moment of printing, the Timestamp line that of the event, so a delay
    // between them shows. The separator indents each line after the heading by two blanks.
    return [
      `${emoji} ${emoji} ${this.#time(Date.now())}[ConsoleRouter:${event.type}]`,
      `Timestamp: ${this.#time(event.timestamp)}`,
      ...(showMetadata ? [`Correlation ID: ${event.correlationId}`] : []),
      ...(showMetadata && event.executionId ? [`Execution ID: ${event.executionId}`] : []),
      ...(showMetadata && event.category ? [`Category: ${event.category}`] : []),
      ...(showMetadata && event.severity ? [`Severity: ${event.severity}`] : []),
      ...(showData && event.data ? [`Data: ${toJson(redactedData(event), 2)}`] : []),
    ].join("\n  ");
  }

  #logLine(event: BusEvent, entry: LogEntry): string {
    const { showMetadata } = this.#config;
    const trace =
      showMetadata && (entry.traceId || entry.spanId) ? ` (trace:${(entry.traceId ?? "").slice(0, 8)})` : "";
    return `${styleOf(entry).emoji} ${this.#time(event.timestamp)}[${subsystemOf(entry)}] ${entry.message ?? ""}${trace}`;
  }

  #logBlock(event: BusEvent, entry: LogEntry): string {
    const { showMetadata, showData } = this.#config;
    return [
      `${styleOf(entry).emoji} EventBus Log Entry`,
      `Level: ${(entry.level ?? "info").toUpperCase()}`,
      `Subsystem: ${subsystemOf(entry)}`,
      `Message: ${entry.message ?? ""}`,
      `Timestamp: ${this.#time(event.timestamp)}`,
      ...(showMetadata && entry.traceId ? [`Trace ID: ${entry.traceId}`] : []),
      ...(showMetadata && entry.spanId ? [`Span ID: ${entry.spanId}`] : []),
      ...(showMetadata && event.correlationId ? [`Correlation ID: ${event.correlationId}`] : []),
      ...(showData && entry.attributes ? [`Attributes: ${toJson(entry.attributes, 4)}`] : []),
    ].join("\n  ");
  }

  /**
   * Shortens a payload to the names of its first three fields: five fields a to e give "{a, b, c,
   * ... +2}". Verbosity 4 shows the whole JSON instead. For an array the names are its indexes.
   */
  #preview(data: unknown): string {
    if (typeof data !== "object" || data === null) return toJson(data);
    const keys = Object.keys(data);
    if (keys.length === 0) return "{}";
    if (this.#config.verbosity === 4) return toJson(data);
    const more = keys.length > 3 ? `, ... +${keys.length - 3}` : "";
    return `{${keys.slice(0, 3).join(", ")}${more}}`;
  }

  #time(time: number): string {
    switch (this.#config.timestampFormat) {
      case "iso":
        return new Date(time).toISOString();
      case "unix":
        return String(time);
      case "relative":
        // An event 1534 ms after the formatter was created gives "+1.534s".
        return `+${((time - this.#startedAt) / 1000).toFixed(3)}s`;
      case "none":
        return "";
      default:
        // Reached only by a value outside the declared formats.
        return new Date(time).toLocaleTimeString();
    }
  }

  #paint(color: string, text: string): string {
    return this.#config.colorOutput ? `${color}${text}${COLOR.reset}` : text;
  }
}

function emojiOf({ type }: BusEvent): string {
  return EVENT_EMOJI.get(type) ?? "📋";
}

/**
 * The order of the checks matters. Severity beats the type, and streaming beats completion:
 * "STREAM_COMPLETED" with severity "info" is cyan, not green.
 */
function colorOf(event: BusEvent): string {
  const { type, severity } = event;
  if (severity === "error" || severity === "fatal") return COLOR.red;
  if (severity === "warning") return COLOR.yellow;
  if (isStreamingEvent(event)) return COLOR.cyan;
  if (type.includes("COMPLETED") || type.includes("SUCCESS")) return COLOR.green;
  if (type.includes("STARTED") || type.includes("PENDING")) return COLOR.blue;
  return COLOR.gray;
}

function styleOf({ level = "info" }: LogEntry): { emoji: string; color: string } {
  return LEVEL_STYLE.get(level) ?? OTHER_LEVEL_STYLE;
}

function subsystemOf({ subsystem, serviceName }: LogEntry): string {
  // Only null or undefined moves on to the next name; an empty subsystem is kept as it is.
  return subsystem ?? serviceName ?? "unknown";
}

/** With an indentation, one level per two blanks and every further line shifted right by it. */
function toJson(value: unknown, indentation?: number): string {
  // JSON.stringify throws on circular structures and BigInt values. The reason then takes the
  // place of the text, so the rest of the event is still printed.
  try {
    // Functions, symbols and undefined have no JSON text; stringify returns undefined for them,
    // hence String. Without an indentation the result stays on one line.
    const text = JSON.stringify(value, null, indentation && 2) ?? String(value);
    // With 4, a top-level field stands six blanks in: two from stringify and four from the shift.
    // The first line is not shifted, because it follows a label.
    return indentation ? text.replaceAll("\n", `\n${" ".repeat(indentation)}`) : text;
  } catch (error) {
    return `[not serializable: ${error instanceof Error ? error.message : error}]`;
  }
}
