/*
 * Writes formatted lines to standard output and falls silent once the pipe is broken. A break
 * shows either as an error thrown by the write or later as an error event on the stream; both set
 * one flag for the whole module, which every transport checks before it writes.
 */
import { EOL } from "node:os";
import type { LogLevel } from "./log-level.ts";
import type { LineFormat, LogEntry, LogTransport } from "./log-transport.ts";

const GUARD_MARK = "__kestruneBrokenPipeGuarded__";

let consolePipeBroken = false;

/** Writes to the process's standard output until its reader goes away, then stays silent for good. */
export class SafeConsoleTransport implements LogTransport {
  level: LogLevel | undefined;
  format: LineFormat | undefined;
  dead = false;

  constructor(options: { level?: LogLevel; format?: LineFormat } = {}) {
    this.level = options.level;
    this.format = options.format;
    guardStreamAgainstBrokenPipe(process.stdout);
    guardStreamAgainstBrokenPipe(process.stderr);
  }

  get isDead(): boolean {
    return this.dead;
  }

  log(entry: LogEntry, callback: () => void = () => {}): void {
    // The flag may come from another transport or from standard error. The callback still runs, so
    // no caller is left waiting.
    if (this.dead || consolePipeBroken) {
      this.dead = true;
      callback();
      return;
    }
    try {
      process.stdout.write((this.format?.(entry) ?? entry.message) + EOL);
    } catch (error) {
      if (!isBrokenPipeError(error)) throw error;
      this.dead = true;
      consolePipeBroken = true;
    }
    callback();
  }
}

/** Keeps the process alive when the reader of a console stream has gone. */
export function guardStreamAgainstBrokenPipe(stream: NodeJS.WritableStream | undefined): void {
  // The mark sits on the stream itself, so however many transports are built, each stream gets one
  // listener.
  if (typeof stream?.on !== "function" || Reflect.get(stream, GUARD_MARK) === true) return;
  stream.on("error", (error) => {
    // Having a listener stops Node from throwing stream errors by itself, so the others are thrown
    // again here.
    if (!isBrokenPipeError(error)) throw error;
    consolePipeBroken = true;
  });
  Object.defineProperty(stream, GUARD_MARK, { value: true, writable: true, configurable: true });
}

export function isBrokenPipeError(error: unknown): boolean {
  if (typeof error !== "object" || error === null || !("code" in error)) return false;
  return error.code === "EPIPE" || error.code === "EBADF";
}
