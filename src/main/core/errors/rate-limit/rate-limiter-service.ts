/*
 * Keeps a limiter for each service id and, after an answer of too many requests, a block. A
 * request has to pass the block first and then the limiter: acquire waits for both, while
 * tryAcquire gives up at either. Whether a block holds is worked out from its end time and the
 * clock, and a timer removes the entry later. Limits come from configure; an id used without it
 * gets a limiter that admits everything.
 */
import { LONGEST_TIMER_MS, wait } from "../../../libs/wait.ts";
import type { NamedLogger } from "../../logging/named-logger.ts";
import { FixedWindowLimiter } from "./fixed-window-limiter.ts";
import { NoopRateLimiter } from "./noop-rate-limiter.ts";
import type { RateLimiter, RateLimiterState } from "./rate-limiter.ts";
import { SlidingWindowLimiter } from "./sliding-window-limiter.ts";
import { TokenBucketLimiter } from "./token-bucket-limiter.ts";

export interface RateLimitConfig {
  readonly strategy?: "token_bucket" | "sliding_window" | "fixed_window" | "none";
  readonly maxRequests: number;
  readonly windowMs: number;
  /** How many requests a token bucket admits at once; `maxRequests` unless given. */
  readonly burstSize?: number;
  /** Whether a service's own "too many requests" blocks it for a while. */
  readonly respectRetryAfter?: boolean;
  readonly defaultRetryAfterMs?: number;
}

export interface ServiceRateLimitState extends RateLimiterState {
  readonly isBlocked: boolean;
  readonly blockedUntil?: Date;
}

/**
 * Bounds the limiters made on demand, because this class never removes one from its map.
 */
const MAX_LIMITERS = 100;
const DEFAULT_RETRY_AFTER_MS = 60_000;

/** Paces what one thread sends to outside services, each by its own limits. */
export class RateLimiterService {
  readonly #logger: NamedLogger | undefined;
  readonly #limiters = new Map<string, RateLimiter>();
  readonly #configs = new Map<string, RateLimitConfig>();
  readonly #blocks = new Map<string, Date>();

  constructor(logger?: NamedLogger) {
    this.#logger = logger;
  }

  async acquire(serviceId: string): Promise<void> {
    const blockedMs = this.#blockedMs(serviceId);
    if (blockedMs > 0) await wait(blockedMs);
    await this.#limiterOf(serviceId).acquire();
  }

  tryAcquire(serviceId: string): boolean {
    // The block comes first, so a call refused by it neither uses up a slot nor creates a limiter.
    return !this.isBlocked(serviceId) && this.#limiterOf(serviceId).tryAcquire();
  }

  getWaitTime(serviceId: string): number {
    // A block time of 0 falls through to the limiter's own wait. The map is read directly, so
    // asking about an unknown id gives 0 and creates nothing.
    return this.#blockedMs(serviceId) || (this.#limiters.get(serviceId)?.getWaitTime() ?? 0);
  }

  /** Blocks a service that asked for fewer requests. */
  recordRateLimitHit(serviceId: string, retryAfterMs?: number): void {
    const config = this.#configs.get(serviceId);
    if (config?.respectRetryAfter === false) {
      this.#logger?.debug("Ignoring rate limit hit (respectRetryAfter=false)", { serviceId });
      return;
    }
    // A given 0 is kept and makes a block that is over at once; null or undefined falls back to
    // the configured default, then to 60 seconds.
    const blockMs = retryAfterMs ?? config?.defaultRetryAfterMs ?? DEFAULT_RETRY_AFTER_MS;
    const blockedUntil = new Date(Date.now() + blockMs);
    this.#blocks.set(serviceId, blockedUntil);
    this.#logger?.warn("Rate limit hit, blocking service", {
      serviceId,
      blockedUntil: blockedUntil.toISOString(),
      retryAfterMs: blockMs,
    });
    // The cap is needed because Node fires a timer almost at once when its delay is too large to
    // hold. unref lets the process exit while a block is still running.
    setTimeout(() => this.#endBlock(serviceId, blockedUntil), Math.min(blockMs, LONGEST_TIMER_MS)).unref();
  }

  getState(serviceId: string): ServiceRateLimitState {
    const limiter = this.#limiters.get(serviceId) ?? new NoopRateLimiter();
    const isBlocked = this.isBlocked(serviceId);
    return {
      ...limiter.getState(),
      isBlocked,
      ...(isBlocked && { blockedUntil: this.#blocks.get(serviceId) }),
    };
  }

  configure(serviceId: string, config: RateLimitConfig): void {
    this.#configs.set(serviceId, config);
    // Replaces an earlier limiter together with its counts; callers already queued stay with the
    // old one and its timer.
    this.#limiters.set(serviceId, createLimiter(config));
    const { strategy = "token_bucket", maxRequests, windowMs } = config;
    this.#logger?.debug("Rate limiter configured", { serviceId, strategy, maxRequests, windowMs });
  }

  isBlocked(serviceId: string): boolean {
    return this.#blockedMs(serviceId) > 0;
  }

  #blockedMs(serviceId: string): number {
    const blockedUntil = this.#blocks.get(serviceId);
    return blockedUntil ? Math.max(blockedUntil.getTime() - Date.now(), 0) : 0;
  }

  // A later hit replaces the block, and only its own timer may end it.
  #endBlock(serviceId: string, blockedUntil: Date): void {
    // Compared by identity: each hit makes its own Date, so even two blocks with the same end time
    // are told apart.
    if (this.#blocks.get(serviceId) !== blockedUntil) return;
    this.#blocks.delete(serviceId);
    this.#logger?.debug("Rate limit block expired", { serviceId });
  }

  /**
   * Configured ids count towards the limit too. Once 100 are known, a new id without configuration
   * throws, which acquire passes on as a rejection.
   */
  #limiterOf(serviceId: string): RateLimiter {
    const known = this.#limiters.get(serviceId);
    if (known) return known;
    const currentCount = this.#limiters.size;
    if (currentCount >= MAX_LIMITERS) {
      this.#logger?.error("Rate limiter limit reached - possible DoS attempt", {
        serviceId,
        currentCount,
        maxLimiters: MAX_LIMITERS,
      });
      throw new Error(
        `Rate limiter limit reached (${MAX_LIMITERS}). Cannot create limiter for service: ${serviceId}`,
      );
    }
    const limiter = new NoopRateLimiter();
    this.#limiters.set(serviceId, limiter);
    this.#logger?.debug("Created default limiter for unconfigured service", {
      serviceId,
      limiterCount: this.#limiters.size,
    });
    return limiter;
  }
}

function createLimiter(config: RateLimitConfig): RateLimiter {
  const { strategy = "token_bucket", maxRequests, windowMs, burstSize = maxRequests } = config;
  switch (strategy) {
    case "token_bucket":
      // The limit becomes a rate per second: 10 requests in 60,000 ms are 10 / 60, or one token
      // every 6000 ms. The burst size sets the capacity and leaves the rate alone.
      return new TokenBucketLimiter(burstSize, maxRequests / (windowMs / 1000));
    case "sliding_window":
      return new SlidingWindowLimiter(maxRequests, windowMs);
    case "fixed_window":
      return new FixedWindowLimiter(maxRequests, windowMs);
    case "none":
      return new NoopRateLimiter();
    default:
      throw new Error(`Unknown rate limit strategy: ${strategy}`);
  }
}
