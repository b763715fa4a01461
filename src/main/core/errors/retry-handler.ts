/*
 * Repeats an async call after failures worth retrying, with waits set by a chosen strategy.
 * Settings merge from the built-in defaults, the handler's own and the call's, the last one given
 * winning. On a failure the loop first decides whether to give up with the original error;
 * otherwise it computes the delay, logs, tells onRetry and waits. The counters live inside the
 * call, so calls on one instance do not disturb each other.
 */
import { messageOf } from "../../libs/message-of.ts";
import { wait } from "../../libs/wait.ts";
import type { NamedLogger } from "../logging/named-logger.ts";
import { CancellationError } from "./cancellation-error.ts";
import { HttpError } from "./http-error.ts";
import { NetworkError } from "./network-error.ts";
import {
  constantStrategy,
  exponentialStrategy,
  linearStrategy,
  type RetryStrategy,
} from "./retry-strategy.ts";
import { TimeoutError } from "./timeout-error.ts";

export interface RetryDefaults {
  /** Retries after the first attempt. */
  readonly maxRetries?: number;
  readonly strategy?: "exponential" | "linear" | "constant" | RetryStrategy;
  readonly baseDelayMs?: number;
  readonly maxDelayMs?: number;
  /** The fraction by which a delay may grow or shrink at random, so that callers do not retry in step. */
  readonly jitter?: number;
  /**
   * Replaces defaultShouldRetry altogether; the attempt it gets leaves out waited-out failures.
   */
  readonly shouldRetry?: (error: unknown, attempt: number) => boolean;
}

export interface RetryOptions extends RetryDefaults {
  readonly onRetry?: (error: unknown, attempt: number, delayMs: number) => void;
  /** Failures that use up no retries: only the signal ends the waiting for them to pass. */
  readonly isWaitedOut?: (error: unknown) => boolean;
  readonly signal?: AbortSignal;
}

/** Labels the log records of one call. */
export interface RetryContext {
  readonly operation: string;
  readonly [field: string]: unknown;
}

const DEFAULTS = {
  maxRetries: 3,
  strategy: "exponential",
  baseDelayMs: 1000,
  maxDelayMs: 30_000,
  jitter: 0.25,
} as const;

/** Repeats a call to an outside service for as long as that can help. */
export class RetryHandler {
  readonly #defaults: RetryDefaults;
  readonly #logger: NamedLogger | undefined;

  constructor(defaults: RetryDefaults = {}, logger?: NamedLogger) {
    this.#defaults = defaults;
    this.#logger = logger;
  }

  execute<Result>(operation: () => Promise<Result>, options?: RetryOptions): Promise<Result> {
    return this.executeWithContext(operation, { operation: "unknown" }, options);
  }

  async executeWithContext<Result>(
    operation: () => Promise<Result>,
    context: RetryContext,
    options: RetryOptions = {},
  ): Promise<Result> {
    // Gaps are removed first because a spread would copy an undefined value over the default.
    const settings = { ...DEFAULTS, ...withoutGaps(this.#defaults), ...withoutGaps(options) };
    const shouldRetry = settings.shouldRetry ?? defaultShouldRetry;
    const strategy = strategyOf(settings.strategy, settings.baseDelayMs);
    let waitedOut = 0;
    for (let failures = 1; ; failures++) {
      // Checked before the first attempt too, so a signal that is already aborted starts nothing.
      if (options.signal?.aborted) throw new CancellationError();
      try {
        return await operation();
      } catch (error) {
        const isWaitedOut = options.isWaitedOut?.(error) ?? false;
        if (isWaitedOut) waitedOut += 1;
        // After five failures of which three were waited out, this is 2, still within a maxRetries
        // of 3.
        const counted = failures - waitedOut;
        // With maxRetries 3 the fourth counted failure throws, so the operation runs four times at
        // most when nothing is waited out.
        if (!isWaitedOut && (!shouldRetry(error, counted) || counted > settings.maxRetries)) {
          this.#logger?.error("All retries exhausted", {
            ...context,
            attempts: failures,
            error: messageOf(error),
          });
          throw error;
        }
        // A wait of 0 or null becomes undefined, so the strategy's delay applies and the log omits
        // the field.
        const retryAfterMs = (error instanceof HttpError && error.retryAfterMs) || undefined;
        // Jitter comes before the cap, so the handler's own delay stays within maxDelayMs; the
        // server's wait comes after it and may exceed it. The strategy gets all failures, so
        // waited-out ones lengthen its delay as well.
        const delayMs = Math.max(
          Math.min(withJitter(strategy.getDelay(failures), settings.jitter), settings.maxDelayMs),
          retryAfterMs ?? 0,
        );
        this.#logger?.warn("Operation failed, retrying", {
          ...context,
          attempt: failures,
          maxRetries: settings.maxRetries,
          delayMs,
          ...(retryAfterMs && { retryAfterMs }),
          error: messageOf(error),
        });
        options.onRetry?.(error, failures, delayMs);
        await waitUnlessCancelled(delayMs, options.signal);
      }
    }
  }
}

export function defaultShouldRetry(error: unknown): boolean {
  if (error instanceof HttpError) return error.isRetryable;
  return error instanceof NetworkError || error instanceof TimeoutError;
}

function strategyOf(strategy: RetryDefaults["strategy"], baseDelayMs: number): RetryStrategy {
  if (typeof strategy === "object") return strategy;
  if (strategy === "linear") return linearStrategy(baseDelayMs);
  if (strategy === "constant") return constantStrategy(baseDelayMs);
  // An unknown strategy name ends here too.
  return exponentialStrategy(baseDelayMs);
}

function withJitter(delayMs: number, jitter: number): number {
  if (jitter <= 0) return delayMs;
  // For 1000 ms and a jitter of 0.25 the factor runs from 0.75 to just below 1.25, giving 750 to
  // 1249 ms.
  return Math.trunc(delayMs * (1 - jitter + 2 * jitter * Math.random()));
}

async function waitUnlessCancelled(delayMs: number, signal: AbortSignal | undefined): Promise<void> {
  try {
    await wait(delayMs, signal);
  } catch {
    throw new CancellationError();
  }
}

/** A setting given as undefined leaves the default in force. */
function withoutGaps<Settings extends object>(settings: Settings): Settings {
  return Object.fromEntries(Object.entries(settings).filter(([, value]) => value !== undefined)) as Settings;
}
