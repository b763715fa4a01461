import { rm, unlink } from "node:fs/promises";
import { normalize } from "node:path";
import { wait } from "../../libs/wait.ts";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";

export interface DeletionRetryOptions {
  readonly maxRetries?: number;
  readonly baseDelayMs?: number;
}

interface Deletion {
  readonly kind: "file" | "directory";
  readonly loggerName: string;
  readonly remove: (path: string) => Promise<void>;
}

// Virus scanners, search indexers and closing databases hold files for a moment.
const PASSING_ERROR_CODES = ["EBUSY", "EPERM", "EACCES", "EMFILE", "ENFILE", "ENOTEMPTY"];

export function unlinkWithRetry(path: string, options?: DeletionRetryOptions): Promise<void> {
  const deletion = { kind: "file", loggerName: "kestrune.libs.fs.unlinkWithRetry", remove: unlink } as const;
  return deleteWithRetry(deletion, normalize(path), options);
}

/** Removes a directory with everything below it. */
export function rmdirWithRetry(path: string, options?: DeletionRetryOptions): Promise<void> {
  const deletion: Deletion = {
    kind: "directory",
    loggerName: "kestrune.libs.fs.rmdirWithRetry",
    remove: (directory) => rm(directory, { recursive: true, force: true }),
  };
  return deleteWithRetry(deletion, normalize(path), options);
}

async function deleteWithRetry(
  { kind, loggerName, remove }: Deletion,
  path: string,
  { maxRetries = 5, baseDelayMs = 100 }: DeletionRetryOptions = {},
): Promise<void> {
  const logger = OTelLoggerFactory.getLogger(loggerName);
  for (let attempt = 1; ; attempt++) {
    try {
      return await remove(path);
    } catch (error) {
      const errorCode = (error as NodeJS.ErrnoException).code;
      if (errorCode === "ENOENT") return;
      if (!errorCode || !PASSING_ERROR_CODES.includes(errorCode) || attempt > maxRetries) {
        logger.error(`Failed to delete ${kind}`, { path, attempt, errorCode });
        throw error;
      }
      const delayMs = baseDelayMs * 2 ** (attempt - 1);
      const capitalized = kind === "file" ? "File" : "Directory";
      logger.warn(`${capitalized} locked, retrying deletion`, {
        path,
        attempt,
        maxRetries,
        delayMs,
        errorCode,
      });
      await wait(delayMs);
    }
  }
}
