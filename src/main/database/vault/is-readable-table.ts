import type Database from "better-sqlite3";
import { isDamagedFileError } from "../connection/file-fault.ts";

/** Whether the file's pages with the table's rows are sound. */
export function isReadableTable(raw: Database.Database, table: string): boolean {
  try {
    return raw.pragma(`quick_check(${table})`, { simple: true }) === "ok";
  } catch (error) {
    if (isDamagedFileError(error)) return false;
    throw error;
  }
}
