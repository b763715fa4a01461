/**
 * Limits a tool call by time and ties it to its run. Both ends abort the call's signal, but only
 * the time limit rejects the promise, with the same error that is the signal's reason. The caller
 * has to run the cleanup once the call is over, or the timer and the listener on the run stay
 * behind.
 */
export class ToolCallTimeoutError extends Error {
  override readonly name = "ToolCallTimeoutError";

  constructor(timeoutMs: number) {
    super(`The tool has not answered within ${Math.round(timeoutMs / 1000)} seconds`);
  }
}

export interface ToolCallTimeout {
  /** Aborts with the run, and when the time is over. */
  readonly signal: AbortSignal;
  readonly timeoutPromise: Promise<never>;
  isTimedOut(): boolean;
  /** For the end of the call, whichever it is. */
  cleanup(): void;
}

export function createToolCallTimeout(
  runSignal: AbortSignal | undefined,
  timeoutMs: number,
): ToolCallTimeout {
  const controller = new AbortController();
  const { promise: timeoutPromise, reject } = Promise.withResolvers<never>();
  // A timeout that nobody awaits would otherwise surface as an unhandled rejection.
  timeoutPromise.catch(() => {});
  let isTimedOut = false;

  const follow = () => controller.abort(runSignal?.reason);
  // An aborted signal fires no further event, so a run that has already ended is followed at once.
  if (runSignal?.aborted) follow();
  else runSignal?.addEventListener("abort", follow, { once: true });

  const timer = setTimeout(
    () => {
      // Set before the abort, whose listeners run immediately and may ask.
      isTimedOut = true;
      const error = new ToolCallTimeoutError(timeoutMs);
      controller.abort(error);
      reject(error);
    },
    Math.max(timeoutMs, 0),
  );
  return {
    signal: controller.signal,
    timeoutPromise,
    isTimedOut: () => isTimedOut,
    cleanup: () => {
      clearTimeout(timer);
      runSignal?.removeEventListener("abort", follow);
    },
  };
}
