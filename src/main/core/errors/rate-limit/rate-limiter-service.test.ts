/*
 * Checks the service against a fake clock that starts at 0, so that admission times can be
 * compared exactly. The first tests look at when each strategy admits callers; the others set or
 * advance the clock to look at blocks, their defaults and the limit on limiters.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { type RateLimitConfig, RateLimiterService } from "./rate-limiter-service.ts";

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
});

afterEach(() => {
  vi.useRealTimers();
});

/** When each of the callers, who all ask at once, gets its slot. */
async function admissions(config: RateLimitConfig, callers: number): Promise<number[]> {
  const service = new RateLimiterService();
  service.configure("api", config);
  const times: number[] = [];
  const all = Array.from({ length: callers }, () =>
    service.acquire("api").then(() => times.push(Date.now())),
  );
  // Runs the release timers, including those that earlier ones set. Awaiting the callers before
  // this would hang, as fake time stands still by itself.
  await vi.runAllTimersAsync();
  await Promise.all(all);
  return times;
}

describe("RateLimiterService", () => {
  // The third row uses the default token bucket: 3 burst tokens go at 0, then 10 per 60,000 ms
  // makes one every 6000 ms.
  it.each([
    [{ strategy: "fixed_window", maxRequests: 2, windowMs: 1000 }, [0, 0, 1000, 1000, 2000]],
    [{ strategy: "sliding_window", maxRequests: 2, windowMs: 1000 }, [0, 0, 1000, 1000, 2000]],
    [{ maxRequests: 10, windowMs: 60_000, burstSize: 3 }, [0, 0, 0, 6000, 12_000, 18_000]],
    [{ strategy: "none", maxRequests: 1, windowMs: 1000 }, [0, 0, 0]],
  ] as [RateLimitConfig, number[]][])("with %j admits callers at %j", async (config, times) => {
    expect(await admissions(config, times.length)).toEqual(times);
  });

  it("frees a sliding slot exactly when the oldest request leaves the window", () => {
    const service = new RateLimiterService();
    service.configure("api", { strategy: "sliding_window", maxRequests: 1, windowMs: 1000 });
    // setSystemTime returns a truthy object, so the result is that of tryAcquire. The refused try
    // at 999 is not recorded and does not delay the one at 1000.
    const tries = [0, 999, 1000].map((now) => vi.setSystemTime(now) && service.tryAcquire("api"));
    expect(tries).toEqual([true, false, true]);
    expect(service.getState("api")).toMatchObject({ availableTokens: 0, msUntilNextToken: 1000 });
  });

  it("blocks a service that asked for fewer requests, as long as the latest answer says", async () => {
    const service = new RateLimiterService();
    // The second hit moves the end from 5000 back to 1000: the latest answer counts, not the
    // longest.
    service.recordRateLimitHit("api", 5000);
    service.recordRateLimitHit("api", 1000);
    expect(service.tryAcquire("api")).toBe(false);
    expect(service.getState("api")).toMatchObject({ isBlocked: true, blockedUntil: new Date(1000) });
    const waiting = service.acquire("api");
    await vi.advanceTimersByTimeAsync(1000);
    await waiting;
    expect(service.isBlocked("api")).toBe(false);

    service.recordRateLimitHit("api");
    expect(service.getWaitTime("api")).toBe(60_000);
  });

  it("keeps a block that is longer than a timer can run", async () => {
    const service = new RateLimiterService();
    // More than the 2 ** 31 - 1 ms that setTimeout can hold; uncapped, the timer would fire almost
    // at once and end the block.
    service.recordRateLimitHit("api", 2 ** 32);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(service.isBlocked("api")).toBe(true);
  });

  it("ignores such answers where it is told to", () => {
    const service = new RateLimiterService();
    service.configure("api", { maxRequests: 1, windowMs: 1000, respectRetryAfter: false });
    service.recordRateLimitHit("api", 5000);
    expect(service.isBlocked("api")).toBe(false);
  });

  it("makes no more than a hundred limiters on demand", async () => {
    const service = new RateLimiterService();
    for (let id = 0; id < 100; id++) service.tryAcquire(`service ${id}`);
    await expect(service.acquire("one more")).rejects.toThrow(
      "Rate limiter limit reached (100). Cannot create limiter for service: one more",
    );
    // Configuring is not held to the limit, even with a hundred limiters already there.
    service.configure("one more", { maxRequests: 1, windowMs: 1000 });
    expect(service.tryAcquire("one more")).toBe(true);
  });
});
