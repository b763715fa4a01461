/*
 * Checks the delays a policy works out, with and without jitter, and then when its loop stops.
 * `Math.random` is pinned for the jitter, and a base delay of 0 keeps the loop quick.
 */
import { describe, expect, it, vi } from "vitest";
import { RetryPolicy } from "./retry-policy.ts";

describe("RetryPolicy", () => {
  it("doubles the delay up to its cap and shortens it by at most a half", () => {
    const steady = new RetryPolicy({ baseDelayMs: 100, maxDelayMs: 5000, useJitter: false });
    // Attempt 6 would give 100 * 2^6 = 6400, so the cap of 5000 applies.
    expect([0, 1, 2, 3, 4, 5, 6].map((attempt) => steady.calculateDelay(attempt))).toEqual([
      100, 200, 400, 800, 1600, 3200, 5000,
    ]);

    const jittered = new RetryPolicy({ baseDelayMs: 100, maxDelayMs: 5000 });
    const random = vi.spyOn(Math, "random").mockReturnValueOnce(0).mockReturnValueOnce(0.999);
    // Attempt 9 is capped at 5000; random values 0 and 0.999 give the factors 0.5 and 0.9995.
    expect(jittered.calculateDelay(9)).toBe(2500);
    expect(jittered.calculateDelay(9)).toBeCloseTo(4997.5);
    random.mockRestore();
  });

  it("gives up with the last error after the last attempt, and at once when told not to retry", async () => {
    const policy = new RetryPolicy({ maxAttempts: 3, baseDelayMs: 0 });
    let runs = 0;
    const failing = async () => {
      runs += 1;
      throw new Error(`failure ${runs}`);
    };
    await expect(policy.execute(failing)).rejects.toThrow("failure 3");
    // The counter goes on from 3, so "failure 4" proves a single run.
    await expect(policy.execute(failing, () => false)).rejects.toThrow("failure 4");
  });
});
