import { sanitizeAttributes } from "./clone-safe.ts";
import { toJsonText } from "./json-text.ts";
import type { NamedLogLevel } from "./named-log-level.ts";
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

type Attributes = Record<string, unknown>;

type BufferedRecord = WorkerLogRecord & { streamedLive?: true };

/** The logger of code that runs beside the main part: it keeps the records until a task's answer carries them there. */
export class WorkerLoggerAdapter {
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

  debug(message: string, attributes?: Attributes): void {
    this.log("debug", message, attributes);
  }

  info(message: string, attributes?: Attributes): void {
    this.log("info", message, attributes);
  }

  warn(message: string, attributes?: Attributes): void {
    this.log("warn", message, attributes);
  }

  error(message: string, attributes?: Attributes): void {
    this.log("error", message, attributes);
  }

  log(level: NamedLogLevel, message: string, attributes?: Attributes): void {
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
