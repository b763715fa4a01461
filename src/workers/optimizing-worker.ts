import Database from "better-sqlite3";
import { setUpConnection } from "../main/database/connection/set-up-connection.ts";
import { withBusyTimeout } from "../main/database/with-busy-timeout.ts";

/** All tables whose size has changed much, also those that this connection has not read. */
const OPTIMIZE_ALL_TABLES = 0x1fffe;
/** For which others may be kept from writing while nothing is done but wait for readers. */
const LONGEST_LOCK_MS = 20;

/** Counts anew what SQLite plans its queries by, and empties the write-ahead log. */
export default function optimizingWorker(databasePath: string): void {
  const database = new Database(databasePath, { fileMustExist: true });
  try {
    setUpConnection(database);
    database.pragma(`optimize(${OPTIMIZE_ALL_TABLES})`);
    database.pragma("wal_checkpoint(PASSIVE)");
    withBusyTimeout(database, LONGEST_LOCK_MS, () => database.pragma("wal_checkpoint(TRUNCATE)"));
  } finally {
    database.close();
  }
}
