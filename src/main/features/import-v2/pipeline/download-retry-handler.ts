import { SERVICE_WAITS } from "../../../../../shared/imports/service-waits.ts";
import { CancellationError } from "../../../core/errors/cancellation-error.ts";
import { HttpError } from "../../../core/errors/http-error.ts";
import { NetworkError } from "../../../core/errors/network-error.ts";
import { type RetryContext, RetryHandler, type RetryOptions } from "../../../core/errors/retry-handler.ts";
import { TimeoutError } from "../../../core/errors/timeout-error.ts";
import type { DownloadClock } from "./download-clock.ts";

/** Meanwhile nothing else is imported into the vault. */
const LONGEST_REFUSAL_MS = 3_600_000;

/**
 * Asks a service for one page after the other, and lets none that has arrived be lost for a broken connection or for a
 * service that takes no more requests for a while.
 */
export class DownloadRetryHandler extends RetryHandler {
  readonly #clock: DownloadClock;
  /** Without a message, the import goes on. */
  readonly #tellWait: (message?: string) => void;
  #hasPages = false;
  #lastPageAt = performance.now();

  constructor(maxRetries: number, clock: DownloadClock, tellWait: (message?: string) => void) {
    super({ maxRetries });
    this.#clock = clock;
    this.#tellWait = tellWait;
  }

  override async executeWithContext<Page>(
    fetchPage: () => Promise<Page>,
    context: RetryContext,
    options: RetryOptions = {},
  ): Promise<Page> {
    let lastFailure: unknown;
    const onRetry: RetryOptions["onRetry"] = (error, attempt, delayMs) => {
      lastFailure = error;
      this.#wait(error);
      options.onRetry?.(error, attempt, delayMs);
    };
    const isWaitedOut = (error: unknown) => this.#isWaitedOut(error);
    try {
      const page = await super.executeWithContext(fetchPage, context, { ...options, onRetry, isWaitedOut });
      this.#takePage();
      if (lastFailure) this.#tellWait();
      return page;
    } catch (error) {
      // When the time is up, what was waited for tells more than that the waiting has ended.
      const isTimeUp = this.#clock.signal.aborted && error instanceof CancellationError;
      throw (isTimeUp && lastFailure) || error;
    }
  }

  #takePage(): void {
    this.#hasPages = true;
    this.#lastPageAt = performance.now();
    this.#clock.restart();
  }

  #isWaitedOut(error: unknown): boolean {
    if (isRefusal(error)) {
      const refusedMs = performance.now() - this.#lastPageAt + (error.retryAfterMs ?? 0);
      return refusedMs < LONGEST_REFUSAL_MS;
    }
    return this.#hasPages && isLostConnection(error);
  }

  #wait(error: unknown): void {
    if (!this.#isWaitedOut(error)) return;
    if (isRefusal(error)) this.#clock.restart(error.retryAfterMs);
    this.#tellWait(isRefusal(error) ? SERVICE_WAITS.TOO_MANY_REQUESTS : SERVICE_WAITS.CONNECTION);
  }
}

const isRefusal = (error: unknown): error is HttpError => error instanceof HttpError && error.isRateLimited;

/** Over a connection that is gone, some requests fail and others get no answer. */
const isLostConnection = (error: unknown): boolean =>
  error instanceof NetworkError || error instanceof TimeoutError;
