/*
 * Drives the breaker through its states on a fake clock, so that the waiting time can be checked
 * to the millisecond. One operation always fails and another always works, and the number of calls
 * to the failing one shows whether the breaker let them through.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { CircuitBreaker } from "./circuit-breaker.ts";

const failing = vi.fn(async (): Promise<string> => {
  throw new Error("down");
});
const working = async () => "up";

beforeEach(() => {
  vi.useFakeTimers();
  failing.mockClear();
});
afterEach(() => void vi.useRealTimers());

describe("CircuitBreaker", () => {
  it("stops trying after three failures, until half a minute has passed", async () => {
    const breaker = new CircuitBreaker();
    for (let failure = 0; failure < 3; failure += 1)
      await expect(breaker.execute(failing)).rejects.toThrow("down");
    vi.advanceTimersByTime(29_999);
    // One millisecond of the 30,000 is left. The error below still names the whole timeout, not
    // this rest.
    expect(breaker.getTimeUntilReset()).toBe(1);
    await expect(breaker.execute(failing)).rejects.toThrow(
      "Circuit breaker is OPEN. Will attempt reset in 30000ms",
    );
    expect(failing).toHaveBeenCalledTimes(3);

    vi.advanceTimersByTime(1);
    // The single trial after the pause fails, which is enough to open the circuit again for a full
    // period.
    await expect(breaker.execute(failing)).rejects.toThrow("down");
    expect(breaker.getState()).toBe("OPEN");
    vi.advanceTimersByTime(30_000);
    await expect(breaker.execute(working)).resolves.toBe("up");
    expect(breaker.getStatus()).toMatchObject({ state: "CLOSED", failures: 0, timeUntilReset: 0 });
  });

  it("lets the fallback answer from the failure on that opens it", async () => {
    const breaker = new CircuitBreaker({ failureThreshold: 2 });
    const fallback = () => "fallback";
    // The first of two allowed failures leaves the circuit closed, so the error gets through
    // despite the fallback.
    await expect(breaker.execute(failing, fallback)).rejects.toThrow("down");
    await expect(breaker.execute(failing, fallback)).resolves.toBe("fallback");
    await expect(breaker.execute(working, fallback)).resolves.toBe("fallback");
    breaker.reset();
    await expect(breaker.execute(working, fallback)).resolves.toBe("up");
  });
});
