import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";

const DEFAULT_WINDOW_MS = 60_000;

/** Counts what each actor has been admitted to in a sliding window of time. */
export class ContextRateLimiter {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.features.import-v2.resolve");
  readonly #admittedAt = new Map<string, readonly number[]>();

  /** Whether one more operation is admitted. Refused ones don't count. */
  checkLimit(key: string, maxOps: number, windowMs = DEFAULT_WINDOW_MS): boolean {
    if (maxOps === Number.MAX_SAFE_INTEGER) return true;
    const recent = this.#recent(key, windowMs);
    if (recent.length >= maxOps) {
      const details = { contextId: key, maxOps, windowMs, currentCount: recent.length };
      this.#logger.warn("Rate limit exceeded", details);
      return false;
    }
    this.#admittedAt.set(key, [...recent, Date.now()]);
    return true;
  }

  getCount(key: string, windowMs = DEFAULT_WINDOW_MS): number {
    return this.#recent(key, windowMs).length;
  }

  clear(key: string): void {
    this.#admittedAt.delete(key);
  }

  clearAll(): void {
    this.#admittedAt.clear();
  }

  #recent(key: string, windowMs: number): readonly number[] {
    const since = Date.now() - windowMs;
    return (this.#admittedAt.get(key) ?? []).filter((time) => time > since);
  }
}
