import { mkdir, open } from "node:fs/promises";
import { dirname } from "node:path";
import Database from "better-sqlite3";

/** With which a write-ahead log begins, whatever the order of its bytes. */
const LOG_MARKS = [0x377f0682, 0x377f0683];

/** Whether the file is a SQLite database whose newest changes still stand beside it. */
export async function hasWriteAheadLog(path: string): Promise<boolean> {
  const log = await open(`${path}-wal`).catch(() => undefined);
  if (!log) return false;
  try {
    const { buffer, bytesRead } = await log.read(Buffer.alloc(4), 0, 4, 0);
    return bytesRead === 4 && LOG_MARKS.includes(buffer.readUInt32BE());
  } finally {
    await log.close();
  }
}

/** Copies a database that another program may be writing, with all that it has committed so far. */
export async function copyLiveDatabase(source: string, target: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true });
  const database = new Database(source, { readonly: true, fileMustExist: true });
  try {
    // Without a view of its own, the copy would begin anew after each change, and perhaps never end.
    database.exec("BEGIN; SELECT 1 FROM sqlite_schema");
    await database.backup(target);
  } finally {
    database.close();
  }
}
