/*
 * Wraps a piece of work in a loop that ends only by returning its result or throwing its error.
 * Since the work is run again from the start, it must bear being repeated.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { isSqliteBusyError } from "../../../core/retry/sqlite-busy-error.ts";
import { wait } from "../../../libs/wait.ts";

export interface BusyRetryOptions {
  readonly maxRetries?: number;
  readonly baseDelayMs?: number;
  readonly label?: string;
  readonly logger: Pick<NamedLogger, "warn">;
}

/** Runs the work again, after longer and longer waits, as long as somebody else has the database locked. */
export async function retryOnSqliteBusy<Result>(
  work: () => Promise<Result>,
  { maxRetries = 3, baseDelayMs = 100, label = "sqlite-busy retry", logger }: BusyRetryOptions,
): Promise<Result> {
  for (let retries = 0; ; retries += 1) {
    try {
      return await work();
    } catch (error) {
      // With maxRetries at 3, the fourth failure is thrown as it came, without another wait.
      if (!isSqliteBusyError(error) || retries === maxRetries) throw error;
      // By default 100, 200 and 400 ms.
      const delayMs = baseDelayMs * 2 ** retries;
      logger.warn("SQLite busy — retrying", {
        event: "sqlite-busy-retry",
        label,
        attempt: retries + 1,
        maxRetries,
        delayMs,
      });
      await wait(delayMs);
    }
  }
}
