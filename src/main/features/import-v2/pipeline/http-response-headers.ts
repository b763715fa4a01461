/**
 * Turns the headers of an answer into numbers that a caller can act on: how long to wait before
 * the next try, and how much of a rate limit is left. Both readings go through `get` and give null
 * when the headers hold nothing usable.
 */
export interface RateLimitInfo {
  readonly limit?: number;
  readonly remaining?: number;
  /** In the service's own unit. */
  readonly reset?: number;
}

/** The headers of a service's answer, and what they say about the next request. */
export class HttpResponseHeaders {
  readonly #headers: Headers;

  constructor(headers: Headers) {
    this.#headers = headers;
  }

  get(name: string): string | null {
    return this.#headers.get(name);
  }

  has(name: string): boolean {
    return this.#headers.has(name);
  }

  entries(): IterableIterator<[string, string]> {
    return this.#headers.entries();
  }

  toObject(): Record<string, string> {
    return Object.fromEntries(this.#headers);
  }

  /** The header holds seconds or a date. */
  getRetryAfterMs(): number | null {
    const value = this.get("Retry-After");
    if (!value) return null;
    const seconds = Number.parseInt(value, 10);
    // `120` gives 120000 ms, while a date that opens with a weekday is NaN here and goes on to
    // `Date.parse`.
    if (!Number.isNaN(seconds)) return seconds * 1000;
    const time = Date.parse(value);
    // A date that has passed gives 0, not a negative wait.
    return Number.isNaN(time) ? null : Math.max(0, time - Date.now());
  }

  getRateLimitInfo(): RateLimitInfo | null {
    return this.#readRateLimit("X-RateLimit") ?? this.#readRateLimit("RateLimit");
  }

  /**
   * A count that is no number is left out, but a remaining count of 0 is kept. Null for a family
   * without counts lets `getRateLimitInfo` try the next one.
   */
  #readRateLimit(family: string): RateLimitInfo | null {
    const info = Object.fromEntries(
      ["limit", "remaining", "reset"]
        .map((name) => [name, Number.parseInt(this.get(`${family}-${name}`) ?? "", 10)] as const)
        .filter(([, value]) => !Number.isNaN(value)),
    );
    return Object.keys(info).length > 0 ? info : null;
  }
}
