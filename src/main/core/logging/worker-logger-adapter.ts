import { toJsonText } from "../../libs/json-text.ts";
import { sanitizeAttributes } from "./clone-safe.ts";
import type { NamedLogLevel } from "./log-level.ts";
import type { LogAttributes, NamedLogger } from "./named-logger.ts";
import type { WorkerLogRecord } from "./worker-log-record.ts";

export interface WorkerLoggerOptions {
  readonly workerId?: string;
  readonly workerType?: string;
  readonly maxRecords?: number;
  /** Written at once to standard error as well. */
  readonly stderrLevels?: readonly NamedLogLevel[];
  /** Handed at once to `onRecord`, and kept for `flush` only when that fails. */
  readonly streamLevels?: readonly NamedLogLevel[];
  readonly onRecord?: (record: WorkerLogRecord) => void;
}

type BufferedRecord = WorkerLogRecord & { streamedLive?: true };

/** Keeps what a worker logs until its task's answer carries it to the main part. */
export class WorkerLoggerAdapter implements NamedLogger {
  readonly loggerName: string;
  readonly #options: WorkerLoggerOptions;
  #records: BufferedRecord[] = [];

  constructor(loggerName: string, options: WorkerLoggerOptions = {}) {
    this.loggerName = loggerName;
    this.#options = options;
  }

  static getLogger(loggerName: string, options?: WorkerLoggerOptions): WorkerLoggerAdapter {
    return new WorkerLoggerAdapter(loggerName, options);
  }

  debug(message: string, attributes?: LogAttributes): void {
    this.log("debug", message, attributes);
  }

  info(message: string, attributes?: LogAttributes): void {
    this.log("info", message, attributes);
  }

  warn(message: string, attributes?: LogAttributes): void {
    this.log("warn", message, attributes);
  }

  error(message: string, attributes?: LogAttributes): void {
    this.log("error", message, attributes);
  }

  log(level: NamedLogLevel, message: string, attributes?: LogAttributes): void {
    const { workerId, workerType, maxRecords = 1000, stderrLevels = ["error"] } = this.#options;
    const record: BufferedRecord = {
      timestamp: new Date().toISOString(),
      level,
      message,
      loggerName: this.loggerName,
      ...(workerId !== undefined && { workerId }),
      ...(workerType !== undefined && { workerType }),
      ...(attributes && { attributes: sanitizeAttributes(attributes) }),
    };
    if (this.#records.length >= maxRecords) this.#records.shift();
    this.#records.push(record);
    if (this.#options.streamLevels?.includes(level)) this.#stream(record);
    if (stderrLevels.includes(level)) writeToStandardError(record);
  }

  /** Hands over what was not delivered live and forgets it. */
  flush(): WorkerLogRecord[] {
    const records = this.#records.filter((record) => !record.streamedLive);
    this.#records = [];
    return records;
  }

  #stream(record: BufferedRecord): void {
    if (!this.#options.onRecord) return;
    try {
      this.#options.onRecord(record);
      record.streamedLive = true;
    } catch {
      // It stays in the buffer, which delivers it with the task's answer.
    }
  }
}

function writeToStandardError(record: BufferedRecord): void {
  try {
    process.stderr.write(`${toJsonText(record)}\n`);
  } catch {
    // Logging never fails its caller, and the buffer still holds the record.
  }
}
