import type Database from "better-sqlite3";
import { isOverwritten } from "../overwriting/overwritten-databases.ts";

const DEFAULT_BUSY_TIMEOUT_MS = 5000;

/** What all connections to the application's databases have in common: readers and a writer don't exclude each other. */
export function setUpConnection(raw: Database.Database, busyTimeoutMs = DEFAULT_BUSY_TIMEOUT_MS): void {
  raw.pragma("journal_mode = WAL");
  raw.pragma("foreign_keys = ON");
  raw.pragma("synchronous = NORMAL");
  raw.pragma(`busy_timeout = ${busyTimeoutMs}`);
  if (isOverwritten(raw.name)) raw.pragma("secure_delete = ON");
}
