import { join, resolve } from "node:path";
import { createLogger, format, type Logger, transports } from "winston";
import { OlderEventType } from "../../../../../shared/channels/older-events.ts";
import { OTelLoggerFactory } from "../../logging/otel-logger-factory.ts";
import type { BusEvent } from "../bus-event.ts";
import { CONFIDENTIAL_EVENT_TYPES } from "../confidential-events.ts";
import { jsonRecords, textRecords } from "./event-log-format.ts";
import type { EventObserver } from "./event-observer.ts";

type Fields = Record<string, unknown>;

const MEBIBYTE = 1024 * 1024;
const FLUSH_TIMEOUT_MS = 2000;

const LEVELS: ReadonlyMap<string, string> = new Map([
  ["debug", "debug"],
  ["info", "info"],
  ["warning", "warn"],
  ["error", "error"],
  ["fatal", "error"],
]);

const LIFECYCLE_TYPES: ReadonlySet<string> = new Set([
  OlderEventType.EXECUTION_STARTED,
  OlderEventType.EXECUTION_COMPLETED,
  OlderEventType.EXECUTION_FAILED,
  OlderEventType.NODE_CREATED,
  OlderEventType.NODE_PROCESSING,
  OlderEventType.NODE_COMPLETED,
  OlderEventType.NODE_FAILED,
  OlderEventType.POLICY_EVALUATED,
  OlderEventType.STATE_TRANSITION,
]);

/** Writes the bus's events into log files of their own: all of them, the errors and the timings. */
export class EventLogFileObserver implements EventObserver {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.event-bus.event-log-file-observer");
  readonly #directory: string;
  readonly #events: Logger;
  readonly #errors: Logger;
  readonly #performance: Logger;
  #ended = false;

  constructor(directory = "./logs") {
    this.#directory = resolve(directory);
    const today = new Date().toISOString().slice(0, 10);
    this.#events = this.#createGroup("debug", [
      this.#tailableFile("events.json", jsonRecords),
      this.#tailableFile("events.log", textRecords),
      new transports.File({
        filename: join(this.#directory, `events-${today}.log`),
        format: textRecords,
        maxsize: 50 * MEBIBYTE,
        maxFiles: 30,
      }),
    ]);
    this.#errors = this.#createGroup("error", [
      this.#tailableFile("errors.json", jsonRecords),
      this.#tailableFile("errors.log", textRecords),
    ]);
    this.#performance = this.#createGroup("info", [this.#tailableFile("performance.json", jsonRecords)]);
  }

  async onEvent(event: BusEvent): Promise<void> {
    if (this.#ended || CONFIDENTIAL_EVENT_TYPES.has(event.type)) return;
    try {
      this.#write(event);
    } catch (error) {
      this.#logger.error("Failed to log event", { eventType: event.type, error });
    }
  }

  /** Ends the log files; the observer writes nothing afterwards. */
  async flush(): Promise<void> {
    this.#ended = true;
    const groups = [this.#events, this.#errors, this.#performance];
    let timer: NodeJS.Timeout | undefined;
    await Promise.race([
      Promise.all(groups.map((group) => new Promise((done) => group.once("finish", done).end()))),
      new Promise((done) => {
        timer = setTimeout(done, FLUSH_TIMEOUT_MS);
      }),
    ]);
    clearTimeout(timer);
  }

  #write(event: BusEvent): void {
    const { type, category, severity } = event;
    const data = (event.data ?? {}) as Fields;
    const record = eventRecord(event);
    this.#events.log(LEVELS.get(severity) ?? "info", `Event: ${type}`, record);
    if (category === "error" || severity === "fatal") {
      this.#errors.error(`Error Event: ${type}`, { ...record, errorDetails: errorDetails(event, data) });
    }
    if (isPerformanceEvent(event)) {
      this.#performance.info(`Performance: ${type}`, { ...record, metrics: metrics(event, data) });
    }
    if (LIFECYCLE_TYPES.has(type)) {
      this.#events.info(`Execution Lifecycle: ${type}`, {
        ...record,
        lifecycle: "execution",
        phase: lifecyclePhase(type),
      });
    }
  }

  #createGroup(level: string, outputs: transports.FileTransportInstance[]): Logger {
    const group = createLogger({
      level,
      format: format.timestamp({ format: "YYYY-MM-DD HH:mm:ss.SSS" }),
      transports: outputs,
    });
    // An "error" without a listener would end the process, for example when the disk is full.
    return group.on("error", (error) => this.#logger.error("Event log file failed", { error }));
  }

  #tailableFile(name: string, recordForm: typeof jsonRecords): transports.FileTransportInstance {
    return new transports.File({
      filename: join(this.#directory, name),
      format: recordForm,
      maxsize: 10 * MEBIBYTE,
      maxFiles: 10,
      tailable: true,
    });
  }
}

function eventRecord(event: BusEvent): Fields {
  return {
    eventId: event.id,
    eventType: event.type,
    category: event.category,
    severity: event.severity,
    correlationId: event.correlationId,
    executionId: event.executionId,
    sessionId: event.sessionId,
    environment: event.environment,
    data: event.data,
    metadata: event.metadata,
  };
}

function errorDetails({ timestamp, category, severity }: BusEvent, data: Fields): Fields {
  return {
    timestamp: new Date(timestamp).toISOString(),
    category,
    severity,
    error: data.error,
    errorType: data.errorType,
    classification: data.classifiedError,
    apiContext: data.apiDetails,
  };
}

function metrics({ timestamp }: BusEvent, data: Fields): Fields {
  return {
    timestamp: new Date(timestamp).toISOString(),
    durationMs: data.duration,
    usage: data.usage,
    latencyMs: data.latency,
    requestId: data.requestId,
    phase: data.phase,
  };
}

function isPerformanceEvent({ type, data }: BusEvent): boolean {
  if (!data) return false;
  if (type.includes("COMPLETED") || type.includes("EXECUTED")) return true;
  return typeof data === "object" && ["duration", "usage", "latency", "metrics"].some((name) => name in data);
}

function lifecyclePhase(type: string): string {
  if (type.includes("STARTED") || type.includes("CREATED")) return "start";
  if (type.includes("PROCESSING") || type.includes("EVALUATED")) return "processing";
  if (type.includes("COMPLETED")) return "completed";
  if (type.includes("FAILED")) return "failed";
  return "unknown";
}
