/*
 * Checks how RetryHandler counts attempts, chooses its waits and stops, on fake timers so that
 * even a minute's wait passes at once. A helper measures runs that can't succeed; the later cases
 * cover success and cancellation.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { CancellationError } from "./cancellation-error.ts";
import { HttpError } from "./http-error.ts";
import { NetworkError } from "./network-error.ts";
import { RetryHandler, type RetryOptions } from "./retry-handler.ts";

beforeEach(() => {
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
});

/** Runs an operation that always fails the same way; answers its attempts and the waits between them. */
async function failWith(error: Error, options: RetryOptions) {
  const waits: number[] = [];
  const operation = vi.fn().mockRejectedValue(error);
  const onRetry = (_error: unknown, _attempt: number, delayMs: number) => waits.push(delayMs);
  // Without jitter the waits are exact and can be compared as numbers.
  const outcome = new RetryHandler({ jitter: 0 }).execute(operation, { ...options, onRetry });
  // The expectation is attached before the timers run, so the rejection never goes unhandled; the
  // timers must run for the outcome to settle.
  await Promise.all([expect(outcome).rejects.toBe(error), vi.runAllTimersAsync()]);
  return { attempts: operation.mock.calls.length, waits };
}

describe("RetryHandler", () => {
  // Under a limit of 1500 the exponential waits 1000, 2000 and 4000 become 1000, 1500 and 1500.
  it.each([
    ["exponential", {}, [1000, 2000, 4000]],
    ["linear", { strategy: "linear" }, [1000, 2000, 3000]],
    ["constant", { strategy: "constant" }, [1000, 1000, 1000]],
    ["unknown", { strategy: "odd" as "linear" }, [1000, 2000, 4000]],
    ["capped", { maxDelayMs: 1500 }, [1000, 1500, 1500]],
    ["without retries", { maxRetries: 0 }, []],
  ] as [string, RetryOptions, number[]][])("waits as told: %s", async (_name, options, waits) => {
    // The first attempt has no wait before it, hence one attempt more than there are waits.
    expect(await failWith(new HttpError(503, ""), options)).toEqual({ attempts: waits.length + 1, waits });
  });

  it("gives up at once on what a retry can't cure", async () => {
    expect(await failWith(new HttpError(404, ""), {})).toEqual({ attempts: 1, waits: [] });
    expect(await failWith(new Error("bug"), {})).toEqual({ attempts: 1, waits: [] });
  });

  it("waits as long as the server asks, beyond its own limit", async () => {
    // The 60 seconds asked for exceed the default maxDelayMs of 30 seconds.
    const headers = { get: () => null, getRetryAfterMs: () => 60_000 };
    const { waits } = await failWith(new HttpError(429, "", undefined, headers), { maxRetries: 1 });
    expect(waits).toEqual([60_000]);
  });

  it("answers the first success", async () => {
    const operation = vi.fn().mockRejectedValueOnce(new NetworkError("reset")).mockResolvedValue("done");
    const outcome = new RetryHandler().execute(operation);
    await vi.runAllTimersAsync();
    expect(await outcome).toBe("done");
  });

  it("stops waiting when it is cancelled, and does not start afterwards", async () => {
    const controller = new AbortController();
    const operation = vi.fn().mockRejectedValue(new NetworkError("reset"));
    const run = () => new RetryHandler().execute(operation, { signal: controller.signal });
    const outcome = expect(run()).rejects.toThrow(CancellationError);
    // The first wait lasts at least 750 ms even with full jitter, so the abort after 10 ms falls
    // inside it.
    await vi.advanceTimersByTimeAsync(10);
    controller.abort();
    await outcome;
    await expect(run()).rejects.toThrow(CancellationError);
    expect(operation).toHaveBeenCalledTimes(1);
  });
});
