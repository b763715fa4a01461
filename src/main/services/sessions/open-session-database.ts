import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import Database from "better-sqlite3";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { isDamagedFileError } from "../../database/connection/file-fault.ts";
import { setUpConnection } from "../../database/connection/set-up-connection.ts";
import { setAsideDatabase } from "../../database/set-aside-database.ts";

export const IN_MEMORY = ":memory:";

export interface OpenedDatabase {
  readonly raw: Database.Database;
  /** Where a damaged file is now that this one has replaced. */
  readonly keptPath?: string;
}

/** A damaged file is set aside: it only tells of the past. */
export function openSessionDatabase(path: string): OpenedDatabase {
  if (path !== IN_MEMORY) createFolder(dirname(path));
  try {
    return { raw: open(path) };
  } catch (error) {
    if (!isDamagedFileError(error)) throw error;
    return { keptPath: setAsideDatabase(path), raw: open(path) };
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
