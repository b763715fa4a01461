import type Database from "better-sqlite3";

/** Does the work with another patience for the locks of others than the connection usually has. */
export function withBusyTimeout<Result>(
  raw: Database.Database,
  timeoutMs: number,
  work: () => Result,
): Result {
  const usualMs = raw.pragma("busy_timeout", { simple: true });
  raw.pragma(`busy_timeout = ${timeoutMs}`);
  try {
    return work();
  } finally {
    if (raw.open) raw.pragma(`busy_timeout = ${usualMs}`);
  }
}
