import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import Database from "better-sqlite3";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { isDamagedFileError } from "../../database/connection/file-fault.ts";
import { setUpConnection } from "../../database/connection/set-up-connection.ts";
import { refillDatabase } from "../../database/refill-database.ts";

export const IN_MEMORY = ":memory:";

/** A damaged file is set aside, of which `tellDamage` gets the new path: it only tells of the past. */
export function openSessionDatabase(path: string, tellDamage: (keptPath: string) => void): Database.Database {
  if (path !== IN_MEMORY) createFolder(dirname(path));
  try {
    return open(path);
  } catch (error) {
    if (!isDamagedFileError(error)) throw error;
    refillDatabase(path, () => {}, tellDamage);
    return open(path);
  }
}

function open(path: string): Database.Database {
  const raw = new Database(path);
  try {
    setUpConnection(raw);
    // The first look into the file.
    raw.prepare("SELECT count(*) FROM sqlite_schema").get();
    return raw;
  } catch (error) {
    raw.close();
    throw error;
  }
}

function createFolder(path: string): void {
  try {
    mkdirSync(path, { recursive: true });
  } catch (error) {
    // Opening the database tells what is wrong.
    OTelLoggerFactory.getLogger("kestrune.services.session-storage").debug("No folder for the database", {
      error,
    });
  }
}
