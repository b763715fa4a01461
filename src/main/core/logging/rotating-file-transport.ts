import { once } from "node:events";
import { mkdirSync } from "node:fs";
import { join, resolve } from "node:path";
import type DailyRotateFile from "winston-daily-rotate-file";
import { adoptLogList } from "./adopt-log-list.ts";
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

const openFiles = new Set<string>();

/** Whether lines are still added to this file. Those that it continues are complete. */
export const isOpenLogFile = (path: string): boolean => openFiles.has(resolve(path));

/** Writes one JSON record per line into a file per day, continued in further files once it is full. */
export class RotatingFileTransport implements LogTransport {
  level: LogLevel;
  format: LineFormat = (entry) => entry.text ?? entry.message;
  readonly #file: Promise<DailyRotateFile | undefined>;

  constructor(options: RotatingFileOptions) {
    this.level = options.level;
    mkdirSync(options.logsDirectory, { recursive: true });
    this.#file = openFile(options).catch((error) => void options.onError?.(error));
  }

  log(entry: LogEntry, callback: () => void = () => {}): void {
    const line = { [MESSAGE]: this.format(entry) };
    void this.#file.then((file) => (file ? file.log?.(line, callback) : callback()));
  }

  async close(): Promise<void> {
    const file = await this.#file;
    if (!file) return;
    const finished = once(file, "finish");
    file.close?.();
    await finished;
  }
}

async function openFile(options: RotatingFileOptions): Promise<DailyRotateFile> {
  // Loaded with the first file: every module takes a logger, and most threads and tests write none.
  const { default: RotatingFile } = await import("winston-daily-rotate-file");
  const auditFile = join(options.logsDirectory, `.${options.name}-audit.json`);
  adoptLogList(auditFile);
  const file = new RotatingFile({
    dirname: options.logsDirectory,
    filename: `${options.name}-%DATE%.${options.extension ?? "log"}`,
    datePattern: "YYYY-MM-DD",
    maxSize: `${options.maxSizeMb}m`,
    maxFiles: `${options.retentionDays}d`,
    zippedArchive: options.compress,
    auditFile,
  });
  let openPath = "";
  file.on("new", (newFile) => {
    openFiles.delete(openPath);
    openPath = resolve(newFile);
    openFiles.add(openPath);
  });
  file.on("finish", () => void openFiles.delete(openPath));
  file.on("rotate", (oldFile, newFile) => options.onRotate?.(oldFile, newFile));
  // A full disk shows on the inner stream only, where an error without a listener ends the process.
  for (const emitter of [file, file.logStream]) {
    emitter.on("error", (error) => options.onError?.(error));
  }
  return file;
}
