import { existsSync, mkdirSync, rmSync } from "node:fs";
import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import Database from "better-sqlite3";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import { hasErrorCode } from "../../../libs/has-error-code.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { type AugmentationType, isActiveStatus } from "./augmentation-job.ts";
import {
  AugmentationJobDb,
  createJobTables,
  JOB_DB_VERSION,
  readAugmentationType,
} from "./augmentation-job-db.ts";
import type { AugmentationJobRegistry } from "./augmentation-job-registry.ts";
import { setUpJobConnection } from "./connect-job-db.ts";
import { deleteDatabaseFiles } from "./delete-database-files.ts";
import { augmentationFolder, jobDbPathOf, resolveJobDbPath } from "./job-db-path.ts";

export type JobDbOpening =
  { readonly jobDb: AugmentationJobDb; readonly error?: undefined } | { readonly error: string };

/** Files that were found sound in this run: a job that pauses every minute is not to read gigabytes each time. */
const soundFiles = new Set<string>();

const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
const JOB_DB_FILE = /^([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12})\.db(?:-wal|-shm|-journal)?$/i;

export function createJobDb(
  vaultDataDir: string,
  jobId: string,
  augmentationType: AugmentationType,
): AugmentationJobDb {
  if (!UUID.test(jobId)) throw new Error(`Invalid job ID format (expected UUID): ${jobId}`);
  const path = resolveJobDbPath(vaultDataDir, jobDbPathOf(jobId));
  if (existsSync(path)) throw new Error(`Job database ${jobId} exists already`);
  const folder = augmentationFolder(vaultDataDir);
  // Not with its parents: those of a drive that was pulled out are not to come back as folders.
  if (!existsSync(folder)) mkdirSync(folder, { mode: 0o700 });
  const raw = new Database(path);
  try {
    raw.pragma("journal_mode = DELETE");
    setUpJobConnection(raw);
    createJobTables(raw, augmentationType);
    soundFiles.add(path);
    return new AugmentationJobDb(raw, jobId);
  } catch (error) {
    raw.close();
    removeQuietly(path);
    throw error;
  }
}

/** Only fails where the file can't be looked for. Anything wrong with the file itself is answered. */
export async function openJobDb(
  vaultDataDir: string,
  relativePath: string,
  jobId: string,
  expectedType: AugmentationType,
): Promise<JobDbOpening> {
  const path = resolveJobDbPath(vaultDataDir, relativePath);
  if (!existsSync(path)) return { error: "job DB file missing" };
  let raw: Database.Database;
  try {
    raw = new Database(path, { fileMustExist: true });
  } catch (error) {
    return { error: `failed to open job DB: ${messageOf(error)}` };
  }
  const fault = await findFault(raw, expectedType).catch(
    (error) => `job DB validation failed: ${messageOf(error)}`,
  );
  if (fault === undefined) return { jobDb: new AugmentationJobDb(raw, jobId) };
  raw.close();
  return { error: fault };
}

async function findFault(
  raw: Database.Database,
  expectedType: AugmentationType,
): Promise<string | undefined> {
  setUpJobConnection(raw);
  // A write that was cut off is undone by the first read, but not by one that may only read.
  const version = raw.pragma("user_version", { simple: true });
  if (!soundFiles.has(raw.name)) {
    const connection = new QueryConnection(raw);
    const [answer] = await readInThread<{ quick_check: string }>(connection, "PRAGMA quick_check(1)");
    if (answer?.quick_check !== "ok") return `job DB corrupt: ${answer?.quick_check}`;
    soundFiles.add(raw.name);
  }
  // Such a file has no version either.
  if (!hasTasks(raw)) return "job DB missing tasks table (incomplete creation)";
  if (version !== JOB_DB_VERSION) {
    return `job DB schema version mismatch (expected ${JOB_DB_VERSION}, found ${version})`;
  }
  const found = readAugmentationType(raw);
  return found === expectedType
    ? undefined
    : `job DB augmentation type mismatch (expected ${expectedType}, found ${found})`;
}

function hasTasks(raw: Database.Database): boolean {
  return (
    raw.prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = 'tasks'").get() !== undefined
  );
}

/** Never fails: what stays is removed when the vault is next opened. */
export async function deleteJobDb(
  vaultDataDir: string,
  relativePath: string,
  logger?: NamedLogger,
): Promise<void> {
  let path: string;
  try {
    path = resolveJobDbPath(vaultDataDir, relativePath);
  } catch {
    return;
  }
  soundFiles.delete(path);
  await deleteDatabaseFiles(path, (file, error) =>
    logger?.warn("Failed to delete job DB file", { file, error: messageOf(error) }),
  );
}

/**
 * A vault that was built anew knows nothing of its jobs, whose texts must not stay for ever. But a file of unknown origin
 * may also belong to another vault that shares the folder.
 */
const UNKNOWN_KEPT_MS = 7 * 24 * 60 * 60_000;

/** Removes the task databases of jobs that have ended, where the process was killed before it could. Never fails. */
export async function deleteLeftoverJobDbs(
  registry: AugmentationJobRegistry,
  vaultDataDir: string,
  logger: NamedLogger,
): Promise<void> {
  const folder = augmentationFolder(vaultDataDir);
  try {
    for (const name of await readdir(folder)) {
      const jobId = JOB_DB_FILE.exec(name)?.[1];
      if (!jobId) continue;
      const path = join(folder, name);
      const job = registry.getJob(jobId);
      const isNeeded = job
        ? isActiveStatus(job.status)
        : (await stat(path)).mtimeMs > Date.now() - UNKNOWN_KEPT_MS;
      if (!isNeeded) await rm(path, { force: true });
    }
  } catch (error) {
    if (hasErrorCode(error, "ENOENT")) return;
    logger.warn("Leftover job databases could not be deleted", { folder, error: messageOf(error) });
  }
}

function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // What made the creation fail tells more.
  }
}
