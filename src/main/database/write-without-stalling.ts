import { withSqliteRetry } from "../core/retry/sqlite-busy-retry.ts";
import type { QueryConnection } from "./connection/query-connection.ts";
import { withBusyTimeout } from "./with-busy-timeout.ts";

const LONGEST_STALL_MS = 20;
const PATIENCE = { maxAttempts: 12, baseDelayMs: 200, maxDelayMs: 2000 };

/**
 * For each write on the main thread, all of it or nothing. While somebody else writes to the database, the thread goes
 * on with other things between the attempts; the connection's own patience would freeze the window for seconds.
 */
export function writeWithoutStalling<Result>(
  open: () => QueryConnection,
  write: (connection: QueryConnection) => Result,
): Promise<Result> {
  return withSqliteRetry(async () => {
    const connection = open();
    return withBusyTimeout(connection.raw, LONGEST_STALL_MS, () =>
      connection.transaction(() => write(connection)),
    );
  }, PATIENCE);
}
