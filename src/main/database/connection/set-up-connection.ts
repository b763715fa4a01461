import type Database from "better-sqlite3";

const DEFAULT_BUSY_TIMEOUT_MS = 5000;
const AUTO_VACUUM_OFF = 0;

/**
 * What all connections to the application's databases have in common: readers and a writer don't exclude each other, and
 * what is deleted is overwritten.
 */
export function setUpConnection(raw: Database.Database, busyTimeoutMs = DEFAULT_BUSY_TIMEOUT_MS): void {
  raw.pragma("journal_mode = WAL");
  raw.pragma("foreign_keys = ON");
  raw.pragma("synchronous = NORMAL");
  raw.pragma(`busy_timeout = ${busyTimeoutMs}`);
  raw.pragma(`secure_delete = ${givesSpaceBack(raw) ? "FAST" : "ON"}`);
}

/**
 * As vaults do after each deletion. "FAST" writes nothing more for them, and leaves alone whole pages that become free: in
 * other files these would stay readable.
 */
const givesSpaceBack = (raw: Database.Database): boolean =>
  raw.pragma("auto_vacuum", { simple: true }) !== AUTO_VACUUM_OFF;
