/*
 * Checks on fake timers that RunClock leaves out a gap in which no timer ran.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { RunClock } from "./run-clock.ts";

const MINUTE_MS = 60_000;

it("doesn't count how long the computer sleeps", async () => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const clock = new RunClock({ startedAt: 0 }, { maxWallClockMs: 15 * MINUTE_MS });
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  // No timer runs meanwhile.
  vi.setSystemTime(600 * MINUTE_MS);
  // The next look was due at 65 seconds, so all after that counts as waited: nearly 599 minutes.
  expect(clock.waitedMs).toBeGreaterThan(598 * MINUTE_MS);
  await vi.advanceTimersByTimeAsync(13 * MINUTE_MS);
  expect(clock.signal.aborted).toBe(false);
  await vi.advanceTimersByTimeAsync(MINUTE_MS + 5_000);
  expect(clock.signal.aborted).toBe(true);
});
