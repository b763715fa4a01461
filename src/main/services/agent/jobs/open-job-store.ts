/*
 * Opens the job store and gives it out only once it is initialized. If that fails because the file
 * is damaged or comes from a newer version, a fresh database takes its place and the user is told
 * where the old one is kept; other errors go to the caller.
 */
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { announceReplacedDatabase } from "../../../database/announce-replaced-database.ts";
import { isDamagedFileError } from "../../../database/connection/file-fault.ts";
import { findLongWrite } from "../../../database/long-writes.ts";
import { beginReplacement, replaceDatabase } from "../../../database/set-aside-database.ts";
import { NewerJobsError, SQLiteJobStore } from "./sqlite-job-store.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.jobs");

/** Opens the store of this file. One that can't be used is set aside, of which the user is told, and a new one begun. */
export async function openJobStore(
  path: string,
  eventBus: Pick<CentralEventBus, "publish">,
): Promise<SQLiteJobStore> {
  try {
    return await open(path);
  } catch (error) {
    const fault = findFault(error);
    if (!fault) throw error;
    const replacement = beginReplacement(path);
    // Sets up the new database completely before the old file is touched. If this fails, the old
    // one stays in place.
    (await open(replacement)).close();
    const summary = `The list of the assistant’s jobs ${fault}. Kestrune has begun a new one and kept the old file.`;
    replaceDatabase(path, replacement, (keptPath) => {
      logger.error("The database of the assistant's jobs is set aside", { keptPath, error });
      announceReplacedDatabase(eventBus, { database: "jobs.db", keptPath, summary });
    });
    return open(path);
  }
}

function findFault(error: unknown): string | undefined {
  if (error instanceof NewerJobsError) return "came from a newer version of Kestrune";
  return isDamagedFileError(error) ? "was damaged" : undefined;
}

async function open(path: string): Promise<SQLiteJobStore> {
  // A long write to this file that is still under way has to end first.
  await findLongWrite(path)?.ended;
  const store = new SQLiteJobStore(path);
  try {
    await store.initialize();
    return store;
  } catch (error) {
    // Without this, the failed store would keep the file open while openJobStore replaces it.
    store.close();
    throw error;
  }
}
