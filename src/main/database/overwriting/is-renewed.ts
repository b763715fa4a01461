import { closeSync, openSync, readSync } from "node:fs";
import type Database from "better-sqlite3";

/** Stands in the head of a file that was written anew since deleted rows are overwritten. */
export const RENEWED = 0x6b_73_74_03;
/** The same of earlier versions, which have left texts in receipts and events. */
export const RENEWED_WITH_TEXTS: readonly number[] = [0x6b_73_74_01, 0x6b_73_74_02];

const POSITION = 68;

/** Belongs into the transaction that takes out what should not be there: no copy of it may stay in the file. */
export function askForRenewal(raw: Database.Database): void {
  raw.pragma("application_id = 0");
}

/** From the head of the file: opening each database would take longer than all else that is to be done at most starts. */
export function isRenewed(databasePath: string): boolean {
  const mark = Buffer.alloc(4);
  const file = openSync(databasePath, "r");
  try {
    readSync(file, mark, 0, mark.length, POSITION);
  } finally {
    closeSync(file);
  }
  return mark.readUInt32BE() === RENEWED;
}
