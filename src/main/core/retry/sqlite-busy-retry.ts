/*
 * Repeats SQLite operations that meet a lock, waiting longer after each failure, and logs every
 * such failure. The async form leaves the loop to `RetryPolicy.execute`; the sync form can't
 * await, so it runs its own loop and borrows only the limit and the delays. Both make one
 * `BusyReport` per call, which counts attempts and time, and both end by throwing the original
 * error.
 */
import type { LogAttributes } from "../logging/named-logger.ts";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import { type RetryOptions, RetryPolicy } from "./retry-policy.ts";
import { isSqliteBusyError } from "./sqlite-busy-error.ts";

/**
 * Seven attempts have six waits between them: 100 + 200 + 400 + 800 + 1600 + 3200 = 6300 ms at
 * most, and no less than half of that with jitter.
 */
const ASYNC_DEFAULTS: RetryOptions = { maxAttempts: 7, baseDelayMs: 100, maxDelayMs: 5000, useJitter: true };
/**
 * Four waits here, 1500 ms at most in all, since the thread does nothing else meanwhile.
 */
const SYNC_DEFAULTS: RetryOptions = { maxAttempts: 5, baseDelayMs: 100, maxDelayMs: 2000, useJitter: true };

/** Repeats the operation while the database is locked. Any other failure passes through at once. */
export async function withSqliteRetry<Result>(
  operation: () => Promise<Result>,
  options: Partial<RetryOptions> = {},
  context: LogAttributes = {},
): Promise<Result> {
  const policy = new RetryPolicy({ ...ASYNC_DEFAULTS, ...options });
  const report = new BusyReport("withSqliteRetry", policy, context);
  try {
    // The policy asks this before it checks its limit, so the last failure is reported too. It
    // counts from zero, the log from one.
    return await policy.execute(operation, (error, attempt) => {
      const busy = isSqliteBusyError(error);
      if (busy) report.retrying(attempt + 1);
      return busy;
    });
  } catch (error) {
    // A lock is never refused a retry above, so one that arrives here has used up the attempts.
    if (isSqliteBusyError(error)) report.exhausted();
    throw error;
  }
}

/** As `withSqliteRetry`, but puts the whole thread to sleep between attempts: for worker threads only. */
export function withSqliteRetrySync<Result>(
  operation: () => Result,
  options: Partial<RetryOptions> = {},
  context: LogAttributes = {},
): Result {
  const policy = new RetryPolicy({ ...SYNC_DEFAULTS, ...options });
  const report = new BusyReport("withSqliteRetrySync", policy, context);
  for (let attempt = 0; ; attempt += 1) {
    try {
      return operation();
    } catch (error) {
      if (!isSqliteBusyError(error)) throw error;
      report.retrying(attempt + 1);
      // Has to match the limit in `RetryPolicy.execute`: `maxAttempts` includes the first run.
      if (attempt + 1 >= policy.getOptions().maxAttempts) {
        report.exhausted();
        throw error;
      }
    }
    sleep(Math.round(policy.calculateDelay(attempt)));
  }
}

class BusyReport {
  readonly #caller: string;
  readonly #maxAttempts: number;
  readonly #context: LogAttributes;
  /**
   * Set before the first attempt, so the elapsed time covers the operation's own runs as well as
   * the waits.
   */
  readonly #startedAt = Date.now();
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.libs.retry.sqlite");
  #attempts = 0;

  constructor(caller: string, policy: RetryPolicy, context: LogAttributes) {
    this.#caller = caller;
    this.#maxAttempts = policy.getOptions().maxAttempts;
    this.#context = context;
  }

  retrying(attempt: number): void {
    this.#attempts = attempt;
    // The context is spread last, so a key such as `attempt` in it would replace the value given
    // here.
    this.#logger.warn(`[${this.#caller}] SQLITE_BUSY — retrying`, {
      attempt,
      maxAttempts: this.#maxAttempts,
      elapsedMs: Date.now() - this.#startedAt,
      ...this.#context,
    });
  }

  exhausted(): void {
    this.#logger.error(`[${this.#caller}] SQLITE_BUSY retry budget exhausted`, {
      attempts: this.#attempts,
      elapsedMs: Date.now() - this.#startedAt,
      ...this.#context,
    });
  }
}

// Nothing ever wakes this cell, so the wait always lasts its full time.
function sleep(milliseconds: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, milliseconds);
}
