/*
 * Sorts the bus's events, except the confidential types, into three groups of size-limited log
 * files. onEvent filters an event and passes it to #write, which builds one common record, logs it
 * to the events group and adds records with further fields for errors, timings and execution
 * steps. Writing is only queued there, so the owner has to await flush before the process ends, or
 * the last records may be lost. Failures go to the application's logger and not back to the bus.
 */
import { join, resolve } from "node:path";
import { OlderEventType } from "../../../../../shared/channels/older-events.ts";
import { OTelLoggerFactory } from "../../logging/otel-logger-factory.ts";
import type { BusEvent } from "../bus-event.ts";
import { CONFIDENTIAL_EVENT_TYPES } from "../confidential-events.ts";
import type { EventLogRecord } from "./event-log-format.ts";
import { EventLogGroup } from "./event-log-group.ts";
import type { EventObserver } from "./event-observer.ts";
import { SizeLimitedFile, type SizeLimitedFileOptions } from "./size-limited-file.ts";

type Fields = Record<string, unknown>;

const MEBIBYTE = 1024 * 1024;
/**
 * The longest time that flush waits, so that a stalled disk can't hold up its caller for longer.
 */
const FLUSH_TIMEOUT_MS = 2000;

/**
 * Severities that are missing here are logged as "info" by #write. "fatal" shares a level with
 * "error", the highest that a record can have.
 */
const LEVELS: ReadonlyMap<string, EventLogRecord["level"]> = new Map([
  ["debug", "debug"],
  ["info", "info"],
  ["warning", "warn"],
  ["error", "error"],
  ["fatal", "error"],
]);

/**
 * These types get a second record in the events group, directly after the ordinary one.
 */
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
  readonly #events: EventLogGroup;
  readonly #errors: EventLogGroup;
  readonly #performance: EventLogGroup;
  #ended = false;

  constructor(directory = "./logs") {
    this.#directory = resolve(directory);
    // The date is in UTC and is taken once, so the file keeps the name of the day on which the
    // observer was created.
    const today = new Date().toISOString().slice(0, 10);
    this.#events = new EventLogGroup(
      this.#tailableFile("events.json"),
      this.#tailableFile("events.log"),
      this.#openFile(`events-${today}.log`, { maxBytes: 50 * MEBIBYTE, maxFiles: 30, isTailable: false }),
    );
    this.#errors = new EventLogGroup(this.#tailableFile("errors.json"), this.#tailableFile("errors.log"));
    this.#performance = new EventLogGroup(this.#tailableFile("performance.json"));
  }

  async onEvent(event: BusEvent): Promise<void> {
    // This check comes before anything is built from the event, so that no part of a confidential
    // payload reaches a file.
    if (this.#ended || CONFIDENTIAL_EVENT_TYPES.has(event.type)) return;
    // A bad timestamp, for example, makes toISOString throw in errorDetails. By then the event's
    // ordinary record is already queued; only the later records are missing.
    try {
      this.#write(event);
    } catch (error) {
      this.#logger.error("Failed to log event", { eventType: event.type, error });
    }
  }

  /** Ends the log files; the observer writes nothing afterwards. */
  async flush(): Promise<void> {
    // Set before the groups are asked to flush: a record that came in after that would not be
    // waited for.
    this.#ended = true;
    const groups = [this.#events, this.#errors, this.#performance];
    let timer: NodeJS.Timeout | undefined;
    // Ends with the slower of all groups or with the timeout, whichever comes first. Failed writes
    // don't reject it, because the files report them through onError.
    await Promise.race([
      Promise.all(groups.map((group) => group.flush())),
      new Promise((done) => {
        timer = setTimeout(done, FLUSH_TIMEOUT_MS);
      }),
    ]);
    // A timer left running would keep the process alive for up to two more seconds.
    clearTimeout(timer);
  }

  #write(event: BusEvent): void {
    const { type, category, severity } = event;
    // The cast checks nothing. Absent data becomes an empty object so that the helpers can read
    // fields from it and get undefined.
    const data = (event.data ?? {}) as Fields;
    const record = eventRecord(event);
    this.#events.log(LEVELS.get(severity) ?? "info", `Event: ${type}`, record);
    // Severity "error" alone is not enough: the category has to be "error" in lower case, or the
    // severity "fatal".
    if (category === "error" || severity === "fatal") {
      this.#errors.log("error", `Error Event: ${type}`, {
        ...record,
        errorDetails: errorDetails(event, data),
      });
    }
    if (isPerformanceEvent(event)) {
      this.#performance.log("info", `Performance: ${type}`, { ...record, metrics: metrics(event, data) });
    }
    if (LIFECYCLE_TYPES.has(type)) {
      // The level is "info" even for a failed execution; its severity shows in the ordinary record
      // and in the fields.
      this.#events.log("info", `Execution Lifecycle: ${type}`, {
        ...record,
        lifecycle: "execution",
        phase: lifecyclePhase(type),
      });
    }
  }

  #tailableFile(name: string): SizeLimitedFile {
    return this.#openFile(name, { maxBytes: 10 * MEBIBYTE, maxFiles: 10, isTailable: true });
  }

  #openFile(name: string, limits: Omit<SizeLimitedFileOptions, "onError">): SizeLimitedFile {
    return new SizeLimitedFile(join(this.#directory, name), {
      ...limits,
      // Reported to the application's logger, since the failing file can't record its own failure.
      onError: (error) => this.#logger.error("Event log file failed", { file: name, error }),
    });
  }
}

/**
 * Leaves out the event's timestamp, because a record is stamped with the time at which it is
 * logged. The event's own time appears in errorDetails and metrics.
 */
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

/**
 * The words are matched in upper case: "TASK_COMPLETED" counts with whatever data it has, while
 * "stream:completed" needs one of the named fields. The typeof check protects the "in" operator,
 * which throws on a string or number.
 */
function isPerformanceEvent({ type, data }: BusEvent): boolean {
  if (!data) return false;
  if (type.includes("COMPLETED") || type.includes("EXECUTED")) return true;
  return typeof data === "object" && ["duration", "usage", "latency", "metrics"].some((name) => name in data);
}

/**
 * A type with none of these words, such as STATE_TRANSITION, gives "unknown".
 */
function lifecyclePhase(type: string): string {
  if (type.includes("STARTED") || type.includes("CREATED")) return "start";
  if (type.includes("PROCESSING") || type.includes("EVALUATED")) return "processing";
  if (type.includes("COMPLETED")) return "completed";
  if (type.includes("FAILED")) return "failed";
  return "unknown";
}
