/*
 * Stores file items in the `item` table. Each item is turned into a row of numbers and texts, then
 * inserted through the cached statement inside a transaction. `writeInSteps` cuts a long list into
 * batches and yields to the event loop after each one.
 */
import { setImmediate } from "node:timers/promises";
import type { FileFolderItem } from "../../libs/file-folder-item.ts";
import { TempDbWriterBase } from "./temp-db-writer-base.ts";

/** Few enough that nobody notices while they are written. */
const ROWS_AT_ONCE = 1000;

/** Keeps files and folders, each with all that is known of it. */
export class TempDbWriterFolderItem extends TempDbWriterBase<FileFolderItem> {
  override getDbSchema(): string {
    return `
      CREATE TABLE IF NOT EXISTS item (
        id INTEGER PRIMARY KEY,
        name TEXT NOT NULL,
        path TEXT NOT NULL,
        directoryPath TEXT NOT NULL,
        isDirectory INTEGER NOT NULL,
        isFile INTEGER NOT NULL,
        isSymbolicLink INTEGER NOT NULL,
        fileSize INTEGER NOT NULL,
        modifiedTime INTEGER NOT NULL,
        createdTime INTEGER NOT NULL,
        birthTime INTEGER NOT NULL,
        accessTime INTEGER NOT NULL,
        mode INTEGER NOT NULL,
        extension TEXT NOT NULL
      ) STRICT`;
  }

  override getDbIndexes(): string {
    // Each statement ends its line with a semicolon, which is where `createIndexesForDb` splits
    // them.
    return ["name", "path", "directoryPath", "isDirectory", "isFile"]
      .map((column) => `CREATE INDEX IF NOT EXISTS idx_item_${column} ON item (${column});`)
      .join("\n");
  }

  /**
   * `id` is left out, so SQLite numbers the rows itself. The names after @ must match properties
   * of what `toRow` returns.
   */
  override getDbInsertStatement(): string {
    return `
      INSERT INTO item (name, path, directoryPath, isDirectory, isFile, isSymbolicLink, fileSize, modifiedTime,
        createdTime, birthTime, accessTime, mode, extension)
      VALUES (@name, @path, @directoryPath, @isDirectory, @isFile, @isSymbolicLink, @fileSize, @modifiedTime,
        @createdTime, @birthTime, @accessTime, @mode, @extension)`;
  }

  override writeToDatabase(items: readonly FileFolderItem[]): void {
    const statement = this.getPreparedInsertStatement();
    // All or nothing: if one row fails, the whole batch is rolled back, the error is passed on and
    // the counter stays as it was.
    this.database.transaction(() => {
      for (const item of items) statement.run(toRow(item));
    })();
    this.incrementWriteCounter(items.length);
    this.dbWriteLogger();
  }

  /** Lets the thread do other things meanwhile. */
  async writeInSteps(items: readonly FileFolderItem[]): Promise<void> {
    // 2500 items are written as 1000, 1000 and 500. Each batch is committed by itself, so a
    // failure in the third leaves the first 2000 rows in place.
    for (let start = 0; start < items.length; start += ROWS_AT_ONCE) {
      this.writeToDatabase(items.slice(start, start + ROWS_AT_ONCE));
      await setImmediate();
    }
  }
}

/**
 * better-sqlite3 binds neither booleans nor dates, so both become numbers here.
 */
function toRow(item: FileFolderItem) {
  return {
    ...item,
    isDirectory: Number(item.isDirectory),
    isFile: Number(item.isFile),
    isSymbolicLink: Number(item.isSymbolicLink),
    modifiedTime: toMilliseconds(item.modifiedTime),
    createdTime: toMilliseconds(item.createdTime),
    birthTime: toMilliseconds(item.birthTime),
    accessTime: toMilliseconds(item.accessTime),
  };
}

// A date that is out of all range has no number, and must not cost the other files their rows.
function toMilliseconds(time: Date): number {
  // `getTime` gives NaN for such a date. SQLite would take that as NULL, and the NOT NULL column
  // would refuse the row.
  return time.getTime() || 0;
}
