import { randomUUID } from "node:crypto";
import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import type { MissingBundleFile } from "../../../../../shared/support-bundle/support-bundle.ts";
import { localDate } from "../../../core/logging/local-date.ts";
import { isLogFileName } from "../../../core/logging/log-file-name.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { getCommonUserPath } from "../../../core/platform/common-user-path.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { runInThread } from "../run-in-thread.ts";
import { type BundleLogFile, LOG_RETENTION_DAYS } from "./bundle-log-file.ts";

const PACKED = ".gz";

export interface LogCollection {
  /** Whoever collects deletes these afterwards. */
  readonly temporaryFiles: string[];
  readonly missing: MissingBundleFile[];
  readonly logger: NamedLogger;
}

/** Copies the logs of the last days without what must not leave the computer. One that can't be read is left out. */
export async function collectRecentLogs(collection: LogCollection): Promise<BundleLogFile[]> {
  const { missing, logger } = collection;
  const folder = getCommonUserPath("logs");
  const names = await findRecentLogs(folder);
  if (names.length === 0) {
    logger.warn("No log files found for recent days", { days: LOG_RETENTION_DAYS, folder });
  }
  // An earlier run that hung may still delete its own copies.
  const run = randomUUID();
  const copies = names.map(async (name) => {
    try {
      return [await copyLog(join(folder, name), name, run, collection)];
    } catch (error) {
      logger.warn("A log file is left out of the support bundle", { name, error: messageOf(error) });
      missing.push({ name: `logs/${name}`, reason: messageOf(error) });
      return [];
    }
  });
  const logFiles = (await Promise.all(copies)).flat();
  const tailed = logFiles.filter(({ wasTailed }) => wasTailed).length;
  logger.info("Logs collected", { count: logFiles.length, tailed });
  return logFiles;
}

/** The newest first: where there is very much of them, the oldest may take too long. */
async function findRecentLogs(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch((error) => {
    throw new Error(`Logs directory does not exist: ${folder}`, { cause: error });
  });
  const logs = names.filter(
    (name) =>
      isLogFileName(name) &&
      // A log goes when it is packed as a whole: until then, only the log itself is sure to be complete.
      !(name.endsWith(PACKED) && names.includes(name.slice(0, -PACKED.length))),
  );
  logs.sort((one, other) => other.localeCompare(one, "en", { numeric: true }));
  return getRecentDateStrings(LOG_RETENTION_DAYS).flatMap((date) =>
    logs.filter((name) => name.includes(date)),
  );
}

/** The days that log files of this many last days are named after, today first. */
function getRecentDateStrings(days: number): string[] {
  return Array.from({ length: days }, (_, daysBack) => {
    const date = new Date();
    date.setDate(date.getDate() - daysBack);
    return localDate(date);
  });
}

async function copyLog(
  source: string,
  name: string,
  run: string,
  { temporaryFiles }: LogCollection,
): Promise<BundleLogFile> {
  const path = join(getCommonUserPath("temp"), `log-${run}-${name}`);
  temporaryFiles.push(path);
  const copied = await runInThread("copyLog", { source, destination: path });
  return { name: basename(name, PACKED), path, ...copied };
}
