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

/** What has no room is lost. Each try costs some work, and most disks stay full for a while. */
const REOPENS_AFTER_MS = 5000;

/**
 * Writes one JSON record per line into a file per day, continued in further files once it is full. After a failure, as on a
 * full disk, it goes on as soon as that works.
 */
export class RotatingFileTransport implements LogTransport {
  level: LogLevel;
  format: LineFormat = (entry) => entry.text ?? entry.message;
  readonly #options: RotatingFileOptions;
  #file: Promise<DailyRotateFile | undefined>;
  #openedAt = 0;
  #hasFailed = false;

  constructor(options: RotatingFileOptions) {
    this.level = options.level;
    this.#options = options;
    mkdirSync(options.logsDirectory, { recursive: true });
    this.#file = this.#open();
  }

  log(entry: LogEntry, callback: () => void = () => {}): void {
    const line = { [MESSAGE]: this.format(entry) };
    const isDue = this.#hasFailed && performance.now() - this.#openedAt > REOPENS_AFTER_MS;
    if (isDue) this.#file = this.#open(this.#file);
    void this.#file.then((file) => (file ? file.log?.(line, callback) : callback()));
  }

  async close(): Promise<void> {
    await closeFile(await this.#file);
  }

  async #open(former?: Promise<DailyRotateFile | undefined>): Promise<DailyRotateFile | undefined> {
    this.#openedAt = performance.now();
    this.#hasFailed = false;
    const fail = (error: Error) => {
      this.#hasFailed = true;
      this.#options.onError?.(error);
    };
    try {
      await closeFile(await former);
      return await openFile(this.#options, fail);
    } catch (error) {
      fail(error as Error);
      return undefined;
    }
  }
}

async function closeFile(file: DailyRotateFile | undefined): Promise<void> {
  if (!file) return;
  const finished = once(file, "finish");
  file.close?.();
  await finished;
}

async function openFile(
  options: RotatingFileOptions,
  onFailure: (error: Error) => void,
): Promise<DailyRotateFile> {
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
  file.on("error", (error) => options.onError?.(error));
  // A full disk shows on the inner stream only, where an error without a listener ends the process.
  file.logStream.on("error", onFailure);
  return file;
}
