import Database from "better-sqlite3";

/** Opens a file for rows that are only needed for a while. A missing file is created. */
export function openTempSqliteFile(path: string): Database.Database {
  const connection = new Database(path);
  // Nobody needs the rows after a power failure, and filling the file is much faster without waiting for the disk.
  connection.pragma("synchronous = OFF");
  return connection;
}

/** Lets the connection write while rows are still being read from it one by one. */
export function setSqliteUnsafeMode(connection: Database.Database, enable = true): void {
  connection.unsafeMode(enable);
}
