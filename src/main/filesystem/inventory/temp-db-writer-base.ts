/*
 * Creates a SQLite file in a temp folder, fills it through one cached insert statement and removes
 * it again. Subclasses supply the SQL and the writing itself, while the connection, the row
 * counter and the clean-up are kept here. Constructing a writer already opens the file and creates
 * the tables. Rows come next, then the indexes, and `dbFileDelete` comes last.
 */
import { mkdirSync } from "node:fs";
import { unlink } from "node:fs/promises";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import type Database from "better-sqlite3";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { openTempSqliteFile, setSqliteUnsafeMode } from "../../database/connection/temp-sqlite-file.ts";
import { hasErrorCode } from "../../libs/has-error-code.ts";
import { wait } from "../../libs/wait.ts";

/**
 * The log line before the wait states this delay in words, so the two have to change together.
 */
const DELETION_RETRY_DELAY_MS = 5000;

/** Owns a temporary database file and fills it with rows. They stay until the file is deleted. */
export class TempDbWriterBase<Item> {
  readonly DB_LOG_INTERVAL = 10_000;
  readonly dbName: string;
  dbPath = "";
  dbInsertStatement: Database.Statement | null = null;
  writeCounter = 0;
  /**
   * Field initialisers run in order, so the interval has to be declared above this one.
   */
  nextLogCt = this.DB_LOG_INTERVAL;
  #database!: Database.Database;
  #isValid = false;

  constructor(dbName: string) {
    // Calls the subclass's `getDbSchema` before the subclass's own fields are initialised, so that
    // method must not rely on them.
    this.dbName = dbName;
    this.init();
  }

  get database(): Database.Database {
    return this.#database;
  }

  set database(database: Database.Database) {
    this.#database = database;
    // A prepared statement belongs to the connection that made it, so the next insert has to
    // prepare a new one.
    this.dbInsertStatement = null;
  }

  get tempDbName(): string {
    return this.dbName;
  }

  /** Whether the tables are there. */
  get isValidDb(): boolean {
    return this.#isValid;
  }

  init(): void {
    const folder = join(getCommonUserPath("database"), "temp");
    mkdirSync(folder, { recursive: true });
    this.dbPath = join(folder, `${this.dbName}.db`);
    this.database = openTempSqliteFile(this.dbPath);
    this.#isValid = this.database.open;
    if (this.#isValid) this.database.exec(this.getDbSchema());
    else {
      console.warn("TempDbWriterBase > init() > Database is no longer open and will be marked as invalid");
    }
  }

  getDbSchema(): string {
    throw notImplemented("getDbSchema");
  }

  getDbIndexes(): string {
    throw notImplemented("getDbIndexes");
  }

  getDbInsertStatement(): string {
    throw notImplemented("getDbInsertStatement");
  }

  writeToDatabase(_items: readonly Item[]): void {
    throw notImplemented("writeToDatabase");
  }

  getPreparedInsertStatement(): Database.Statement {
    this.dbInsertStatement ??= this.database.prepare(this.getDbInsertStatement());
    return this.dbInsertStatement;
  }

  incrementWriteCounter(amount = 1): number {
    this.writeCounter += amount;
    return this.writeCounter;
  }

  dbWriteLogger(): void {
    if (this.writeCounter < this.nextLogCt) return;
    console.log(`dbWriteLogger > writeCounter: ${this.writeCounter}`);
    // Counts on from the current total, not from the last threshold: after a first batch of 25,000
    // rows the next line comes at 35,000.
    this.nextLogCt = this.writeCounter + this.DB_LOG_INTERVAL;
  }

  /** Cheaper once all rows are there. One at a time, since each takes a while over many rows. */
  async createIndexesForDb(): Promise<void> {
    // Splits only at semicolons that end a line. The empty piece after the last one holds no SQL,
    // and running it does nothing.
    for (const statement of this.getDbIndexes().split(/;$/m)) {
      this.database.exec(statement);
      await setImmediate();
    }
  }

  /** Lets rows be written while others are still being read. */
  setSqliteUnsafeMode(enable = true): void {
    setSqliteUnsafeMode(this.database, enable);
  }

  dbClose(): void {
    if (!this.database.open) return;
    console.log("TempDbWriterBase > dbClose() > Closing temp database...");
    this.database.close();
  }

  async dbFileDelete(): Promise<void> {
    // Comes first, since Windows refuses to delete a database file that is still open.
    this.dbClose();
    try {
      await this.#deleteFile();
    } catch (error) {
      if (hasErrorCode(error, "ENOENT")) {
        console.log("TempDbWriterBase > dbFileDelete() > No database file to delete at:", this.dbPath);
        return;
      }
      throw error;
    }
    console.log("TempDbWriterBase > dbFileDelete() > Database file successfully deleted:", this.dbPath);
  }

  async #deleteFile(): Promise<void> {
    try {
      await unlink(this.dbPath);
    } catch (error) {
      // Waiting doesn't help when the file is missing, so this goes straight to `dbFileDelete`,
      // which counts it as done. Other errors get one more try, and if that fails too, its error
      // is passed on.
      if (hasErrorCode(error, "ENOENT")) throw error;
      console.error("TempDbWriterBase > dbFileDelete() > Error deleting database file:", error);
      console.log("TempDbWriterBase > dbFileDelete() > Retrying in 5 seconds...");
      await wait(DELETION_RETRY_DELAY_MS);
      await unlink(this.dbPath);
    }
  }
}

function notImplemented(method: string): Error {
  return new Error(`TempDbWriterBase > ${method} > method not implemented`);
}
