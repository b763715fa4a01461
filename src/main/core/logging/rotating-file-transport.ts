import { once } from "node:events";
import { mkdirSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import type DailyRotateFile from "winston-daily-rotate-file";
import type { LogLevel } from "./log-level.ts";
import type { LineFormat, LogEntry, LogTransport } from "./log-transport.ts";

export interface RotatingFileOptions {
  readonly logsDirectory: string;
  /** Begins the names of the files and of the hidden list by which old ones are found and deleted. */
  readonly name: string;
  readonly extension?: "log" | "ndjson";
  readonly level: LogLevel;
  readonly retentionDays: number;
  readonly maxSizeMb: number;
  readonly compress: boolean;
  readonly onRotate?: (oldFile: string, newFile: string) => void;
  readonly onError?: (error: Error) => void;
}

const MESSAGE = Symbol.for("message");
const load = createRequire(import.meta.url);

/** Writes one JSON record per line into a file per day, continued in further files once it is full. */
export class RotatingFileTransport implements LogTransport {
  level: LogLevel;
  format: LineFormat = (entry) => entry.text ?? entry.message;
  readonly #file: DailyRotateFile;

  constructor(options: RotatingFileOptions) {
    this.level = options.level;
    mkdirSync(options.logsDirectory, { recursive: true });
    // Loaded with the first file: every module takes a logger, and most threads and tests write none.
    const RotatingFile = load("winston-daily-rotate-file") as typeof DailyRotateFile;
    this.#file = new RotatingFile({
      dirname: options.logsDirectory,
      filename: `${options.name}-%DATE%.${options.extension ?? "log"}`,
      datePattern: "YYYY-MM-DD",
      maxSize: `${options.maxSizeMb}m`,
      maxFiles: `${options.retentionDays}d`,
      zippedArchive: options.compress,
      auditFile: join(options.logsDirectory, `.${options.name}-audit.json`),
    });
    this.#file.on("rotate", (oldFile, newFile) => options.onRotate?.(oldFile, newFile));
    // A full disk shows on the inner stream only, where an error without a listener ends the process.
    for (const emitter of [this.#file, this.#file.logStream]) {
      emitter.on("error", (error) => options.onError?.(error));
    }
  }

  log(entry: LogEntry, callback: () => void = () => {}): void {
    this.#file.log?.({ [MESSAGE]: this.format(entry) }, callback);
  }

  async close(): Promise<void> {
    const finished = once(this.#file, "finish");
    this.#file.close?.();
    await finished;
  }
}
