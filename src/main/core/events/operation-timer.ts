/*
 * Wraps an asynchronous operation with log entries for its start and its outcome, and leaves the
 * result or the error as it was.
 */
import type { NamedLogger } from "../logging/named-logger.ts";

export interface OperationTimer {
  trackAsync<Result>(operation: string, run: () => Promise<Result>): Promise<Result>;
}

/** Logs how long each operation takes and whether it succeeds. */
export function createOperationTimer(
  logger: NamedLogger,
  { scope }: { scope?: string } = {},
): OperationTimer {
  return {
    async trackAsync(operation, run) {
      logger.debug("Timed operation started", { operation, scope });
      const startedAt = performance.now();
      // A function, so that time is measured when the outcome is logged and not here.
      const durationMs = () => Math.round(performance.now() - startedAt);
      try {
        // The await is needed inside the try; returning the promise directly would let a rejection
        // pass the catch.
        const result = await run();
        logger.debug("Timed operation completed", { operation, scope, durationMs: durationMs() });
        return result;
      } catch (error) {
        logger.error("Timed operation failed", { operation, scope, durationMs: durationMs(), error });
        throw error;
      }
    },
  };
}
