import { isRecord } from "../../../../shared/values.ts";

const BUSY_CODES: readonly unknown[] = ["SQLITE_BUSY", "SQLITE_BUSY_SNAPSHOT"];

/** Whether another connection still held a lock when SQLite gave up. Causes are not looked at. */
export function isSqliteBusyError(error: unknown): boolean {
  if (!isRecord(error)) return false;
  const { code, message } = error;
  if (BUSY_CODES.includes(code)) return true;
  return typeof message === "string" && /database is locked|SQLITE_BUSY/.test(message);
}

/** Also finds a busy error that other errors name as their cause, up to `maxDepth` causes deep. */
export function isSqliteBusyErrorInChain(error: unknown, maxDepth = 4): boolean {
  let current = error;
  for (let depth = 0; depth <= maxDepth && isRecord(current); depth += 1) {
    if (isSqliteBusyError(current)) return true;
    current = current.cause;
  }
  return false;
}
