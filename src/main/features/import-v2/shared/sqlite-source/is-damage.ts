import { hasErrorCode } from "../../../../libs/has-error-code.ts";
import { SqliteFetchError } from "../../../../libs/sqlite-fetch-error.ts";

/** Whether SQLite failed because a database is damaged. The last text of one that was cut off can be too short for it. */
export function isDamage(cause: unknown): boolean {
  const reason = cause instanceof SqliteFetchError ? cause.cause : cause;
  return hasErrorCode(reason, "SQLITE_CORRUPT", "SQLITE_IOERR_SHORT_READ");
}
