import Database from "better-sqlite3";
import { messageOf } from "../../libs/message-of.ts";

const FAULTS: Record<string, string> = {
  SQLITE_BUSY: "another program is using the file",
  SQLITE_CANTOPEN: "the file cannot be opened",
  SQLITE_CORRUPT: "the file is damaged",
  SQLITE_FULL: "the disk is full",
  SQLITE_IOERR: "the disk failed while the file was in use",
  SQLITE_NOTADB: "the file is damaged or is no database",
  SQLITE_PERM: "the file may not be opened",
  SQLITE_READONLY: "the file cannot be written",
};

const FILE_FAULT = /^SQLITE_(?:BUSY|LOCKED|FULL|IOERR|NOMEM|READONLY|CANTOPEN|PERM|CORRUPT|NOTADB)/;

/** What is wrong, in plain words where the trouble lies with the database's file. */
export function describeFailure(error: unknown): string {
  const fault = faultOf(error);
  return fault ? `${fault} (${messageOf(error)})` : messageOf(error);
}

/** The same error, telling the file's path where the trouble lies with the file and not with what was asked. */
export function nameFaultyFile(error: unknown, path: string): unknown {
  if (!(error instanceof Database.SqliteError) || !faultOf(error)) return error;
  const named = new Database.SqliteError(`${path}: ${describeFailure(error)}`, error.code);
  named.cause = error;
  return named;
}

/** Whether the file itself is damaged, so that no further attempt with it can succeed. */
export function isDamagedFileError(error: unknown): boolean {
  for (let current = error; current instanceof Error; current = current.cause) {
    if (!(current instanceof Database.SqliteError)) continue;
    if (/^SQLITE_(CORRUPT|NOTADB)/.test(current.code)) return true;
  }
  return false;
}

/** Whether the trouble lies with the file and not with what was to be written: the same rows can succeed later. */
export function isFileFault(error: unknown): boolean {
  return error instanceof Error && "code" in error && FILE_FAULT.test(String(error.code));
}

function faultOf(error: unknown): string | undefined {
  if (!(error instanceof Database.SqliteError)) return undefined;
  // Extended codes such as SQLITE_IOERR_READ tell more than is needed here.
  const [code = ""] = /^SQLITE_[A-Z]+/.exec(error.code) ?? [];
  return FAULTS[code];
}
