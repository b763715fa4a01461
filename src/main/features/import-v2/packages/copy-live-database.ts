import { constants, existsSync } from "node:fs";
import { mkdir, open } from "node:fs/promises";
import { dirname } from "node:path";
import Database from "better-sqlite3";
import { copyWholeFile } from "./copy-whole-file.ts";

/** With which a write-ahead log begins, whatever the order of its bytes. */
const LOG_MARKS = [0x377f0682, 0x377f0683];

/** With these SQLite completes a database that was not closed. */
const COMPANIONS = ["-wal", "-journal"];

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

/**
 * Copies a database that another program may be writing, with all that it has committed so far. Nothing is left beside the
 * source, which may lie on a drive that can't be written. Beside the copy there may be what completes it.
 */
export async function copyLiveDatabase(source: string, target: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true });
  const isInUse = existsSync(`${source}-shm`);
  if (isInUse) return copyCommitted(source, target);
  for (const companion of ["", ...COMPANIONS].filter((each) => existsSync(source + each))) {
    await copyWholeFile(source + companion, target + companion, constants.COPYFILE_FICLONE);
  }
}

/** Takes into a database of ours what stands beside it, so that it is one file. */
export function mergeLog(path: string): void {
  const database = new Database(path, { fileMustExist: true });
  try {
    database.pragma("journal_mode = DELETE");
  } finally {
    database.close();
  }
}

async function copyCommitted(source: string, target: string): Promise<void> {
  const database = new Database(source, { readonly: true, fileMustExist: true });
  try {
    // Without a view of its own, the copy would begin anew after each change, and perhaps never end.
    database.exec("BEGIN; SELECT 1 FROM sqlite_schema");
    await database.backup(target);
  } finally {
    database.close();
  }
}
