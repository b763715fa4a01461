import { SERVICE_WAITS } from "../../../../../shared/imports/service-waits.ts";
import { CancellationError } from "../../../core/errors/cancellation-error.ts";
import { HttpError } from "../../../core/errors/http-error.ts";
import { type RetryContext, RetryHandler, type RetryOptions } from "../../../core/errors/retry-handler.ts";
import { judgeAnswer } from "../framework/judge-answer.ts";
import type { DownloadClock } from "./download-clock.ts";

/**
 * Asks a service for one page after the other. Once one has arrived, a broken connection, or a service that gives no more
 * answers for a while, is waited for until the time for the next page is up.
 */
export class DownloadRetryHandler extends RetryHandler {
  readonly #clock: DownloadClock;
  /** Without a message, the import goes on. */
  readonly #tellWait: (message?: string) => void;
  #hasPages = false;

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
    const isWaitedOut = (error: unknown) => this.#hasPages && describeWait(error) !== undefined;
    let lastFailure: unknown;
    const onRetry: RetryOptions["onRetry"] = (error, attempt, delayMs) => {
      lastFailure = error;
      if (isWaitedOut(error)) this.#tellWait(describeWait(error));
      options.onRetry?.(error, attempt, delayMs);
    };
    try {
      const page = await super.executeWithContext(fetchPage, context, { ...options, onRetry, isWaitedOut });
      this.#hasPages = true;
      this.#clock.restart();
      if (lastFailure) this.#tellWait();
      return page;
    } catch (error) {
      // When the time is up, what was waited for tells more than that the waiting has ended.
      const isTimeUp = this.#clock.signal.aborted && error instanceof CancellationError;
      throw (isTimeUp && lastFailure) || error;
    }
  }
}

/** Nothing for failures that don't pass by themselves. */
function describeWait(error: unknown): string | undefined {
  if (judgeAnswer(error as Error) !== "passes") return undefined;
  if (!(error instanceof HttpError)) return SERVICE_WAITS.CONNECTION;
  return error.isRateLimited ? SERVICE_WAITS.TOO_MANY_REQUESTS : SERVICE_WAITS.OUT_OF_ORDER;
}
