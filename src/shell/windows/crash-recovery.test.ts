/*
 * Checks the limit on reloads under fake timers, so that a minute passes at once: ten failures in
 * a row bring three reloads, one a minute later brings the fourth.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { CrashRecovery } from "./crash-recovery.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("A page that crashes each time it is opened is left alone, one that does so now and then never", () => {
  const reload = vi.fn(async () => {});
  const recovery = new CrashRecovery({ reload, logger: { ...console, error: vi.fn() } });
  for (let count = 0; count < 10; count += 1) recovery.recover();
  expect(reload).toHaveBeenCalledTimes(3);
  vi.advanceTimersByTime(60_000);
  recovery.recover();
  expect(reload).toHaveBeenCalledTimes(4);
});
