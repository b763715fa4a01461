/*
 * Checks the counters of `QuotaTracker` against a fake clock, so that the one-minute window and
 * the idle limit can be tested to the millisecond without waiting.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { QuotaTracker } from "./quota-tracker.ts";

OTelLoggerFactory.setLogLevel("error");

let tracker: QuotaTracker;
beforeEach(() => {
  // The clock must be replaced before the tracker is built, because its constructor starts the
  // cleanup interval.
  vi.useFakeTimers({ now: 1000 });
  tracker = new QuotaTracker();
});
afterEach(() => {
  tracker.dispose();
  vi.useRealTimers();
});

it("counts written less deleted bytes and files, and the operations of the last minute", () => {
  // Ending an operation of an unknown context creates nothing, so the usage below is still all
  // zeros.
  tracker.endOperation("user");
  const nothing = { totalBytes: 0, fileCount: 0, opsLastMinute: 0, concurrentOps: 0 };
  expect(tracker.getUsage("user")).toEqual({ ...nothing, firstOperation: 0, lastOperation: 0 });

  tracker.recordDelete("user", 100);
  vi.setSystemTime(61_000);
  tracker.recordWrite("user", 30);
  tracker.recordWrite("user", 30);
  tracker.recordRead("agent");
  // The window starts at 61000 - 60000 = 1000, so the delete made at 1000 still counts. One
  // millisecond later it no longer does.
  expect(tracker.getUsage("user")).toMatchObject({ totalBytes: -40, fileCount: 1, opsLastMinute: 3 });
  vi.setSystemTime(61_001);
  expect(tracker.getUsage("user")).toMatchObject({
    opsLastMinute: 2,
    firstOperation: 1000,
    lastOperation: 61_000,
  });
  expect(tracker.getStats()).toMatchObject({ trackedContexts: 2, totalBytes: -40, totalFiles: 1 });
});

it("remembers a bounded number of operations", () => {
  for (let operation = 0; operation < 1000; operation += 1) tracker.recordList("user");
  expect(tracker.getUsage("user").opsLastMinute).toBe(1000);
  // The 1001st entry exceeds the limit, and the list shrinks to its newest 500.
  tracker.recordList("user");
  expect(tracker.getUsage("user").opsLastMinute).toBe(500);
});

it("forgets actors that have done nothing for long, but never the application", () => {
  tracker.recordRead("app");
  tracker.recordWrite("request", 5);
  tracker.beginOperation("busy");
  vi.advanceTimersByTime(59 * 60_000);
  expect(tracker.getUsage("request").totalBytes).toBe(5);
  // After 61 minutes "request" is over the limit of an hour. "busy" stays because its operation
  // has not ended.
  vi.advanceTimersByTime(2 * 60_000);
  expect(tracker.getTrackedContexts()).toEqual(["app", "busy"]);
});
