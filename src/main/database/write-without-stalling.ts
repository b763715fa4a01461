import { isSqliteBusyError } from "../core/retry/sqlite-busy-error.ts";
import type { QueryConnection } from "./connection/query-connection.ts";
import { changeInTurn, doesAnyWait } from "./waiting-changes.ts";
import { withBusyTimeout } from "./with-busy-timeout.ts";

const LONGEST_STALL_MS = 20;

/**
 * For each write on the main thread, all of it or nothing. While somebody else writes to the database, be it an import
 * for minutes, the change waits in its turn and the thread goes on with other things; the connection's own patience
 * would freeze the window for seconds.
 */
export async function writeWithoutStalling<Result>(
  open: () => QueryConnection,
  write: (connection: QueryConnection) => Result,
): Promise<Result> {
  const writeTo = (connection: QueryConnection) =>
    withBusyTimeout(connection.raw, LONGEST_STALL_MS, () => connection.transaction(() => write(connection)));
  const connection = open();
  const path = connection.raw.name;
  if (!doesAnyWait(path)) {
    try {
      return writeTo(connection);
    } catch (error) {
      if (!isSqliteBusyError(error)) throw error;
    }
  }
  return changeInTurn(path, () => writeTo(open()));
}
