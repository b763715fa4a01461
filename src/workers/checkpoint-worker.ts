import Database from "better-sqlite3";

/** Moves what was written to a database from its write-ahead log into its file. Others can go on meanwhile. */
export default function checkpointWorker(databasePath: string): void {
  const database = new Database(databasePath, { fileMustExist: true });
  try {
    database.pragma("wal_checkpoint(PASSIVE)");
  } finally {
    database.close();
  }
}
