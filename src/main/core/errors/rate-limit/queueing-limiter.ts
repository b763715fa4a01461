/*
 * Hands a slot over at once or queues the caller, and one shared timer serves the queue in order
 * of arrival. Subclasses decide through tryAcquire and getWaitTime.
 */
import { LONGEST_TIMER_MS } from "../../../libs/wait.ts";
import type { RateLimiter, RateLimiterState } from "./rate-limiter.ts";

/** Lets callers wait in line for a slot, whatever the rule by which slots become free. */
export abstract class QueueingLimiter implements RateLimiter {
  readonly #waiting: (() => void)[] = [];
  #releaseTimer: NodeJS.Timeout | undefined;

  abstract tryAcquire(): boolean;
  abstract getWaitTime(): number;
  abstract getState(): RateLimiterState;

  async acquire(): Promise<void> {
    if (this.tryAcquire()) return;
    await new Promise<void>((resolve) => {
      this.#waiting.push(resolve);
      this.#scheduleRelease();
    });
  }

  #scheduleRelease(): void {
    if (this.#releaseTimer) return;
    // Rounded up so that the timer does not fire before a fractional wait is over.
    const delayMs = Math.min(Math.ceil(this.getWaitTime()), LONGEST_TIMER_MS);
    this.#releaseTimer = setTimeout(() => {
      this.#releaseTimer = undefined;
      this.#release();
    }, delayMs);
  }

  #release(): void {
    // The queue is checked first because tryAcquire uses up a slot, which would be lost with
    // nobody waiting.
    while (this.#waiting.length > 0 && this.tryAcquire()) this.#waiting.shift()?.();
    if (this.#waiting.length > 0) this.#scheduleRelease();
  }
}
