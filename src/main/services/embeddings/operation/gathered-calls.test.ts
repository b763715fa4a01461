/*
 * Drives GatheredCalls with a fake clock and counts how many calls a burst of asks comes to.
 */
import { afterEach, expect, it, vi } from "vitest";
import { GatheredCalls } from "./gathered-calls.ts";

afterEach(() => void vi.useRealTimers());

it("makes the first call at once, and those that follow as one", () => {
  vi.useFakeTimers();
  const call = vi.fn();
  const calls = new GatheredCalls(call, 1000);
  calls.ask();
  vi.advanceTimersByTime(1);
  expect(call).toHaveBeenCalledTimes(1);
  for (const _ of "abc") calls.ask();
  vi.advanceTimersByTime(900);
  expect(call).toHaveBeenCalledTimes(1);
  // At 901 ms the gathered call is still pending. It comes at about 1000 ms, and the remaining
  // time outlasts the pause after it.
  vi.advanceTimersByTime(5000);
  expect(call).toHaveBeenCalledTimes(2);
  calls.ask();
  vi.advanceTimersByTime(1);
  expect(call).toHaveBeenCalledTimes(3);
});
