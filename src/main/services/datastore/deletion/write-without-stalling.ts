import { withSqliteRetry } from "../../../core/retry/sqlite-busy-retry.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

const LONGEST_STALL_MS = 20;
const PATIENCE = { maxAttempts: 12, baseDelayMs: 200, maxDelayMs: 2000 };

/**
 * Writes on the main thread, all of it or nothing. While somebody else writes to the vault, the thread goes on with
 * other things between the attempts; the connection's own patience would freeze the window.
 */
export function writeWithoutStalling<Result>(
  openVault: () => QueryConnection,
  write: (vault: QueryConnection) => Result,
): Promise<Result> {
  return withSqliteRetry(async () => {
    const vault = openVault();
    const usualMs = vault.raw.pragma("busy_timeout", { simple: true });
    vault.raw.pragma(`busy_timeout = ${LONGEST_STALL_MS}`);
    try {
      return vault.transaction(() => write(vault));
    } finally {
      vault.raw.pragma(`busy_timeout = ${usualMs}`);
    }
  }, PATIENCE);
}
