/*
 * Covers three helpers of a tool call without calling a real tool: the filling in of missing
 * results, the splitting off of private data, and the time limit. The time limit is tested with
 * fake timers, so seconds pass at once and to the millisecond.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createToolCallTimeout } from "./create-tool-call-timeout.ts";
import { splitToolResultMeta } from "./split-tool-result-meta.ts";
import { StepToolResults } from "./step-tool-results.ts";

it("Each call that was cut short gets one result", () => {
  // The id "c" stands twice, and still only one result may come of it.
  const calls = ["a", "b", "c", "c"].map((toolCallId) => ({ toolCallId, toolName: "read", args: {} }));
  const results = new StepToolResults(calls);
  const first = { toolCallId: "a", toolName: "read", result: 1, error: null, durationMs: 3 };
  results.add(first);
  // Position 1 passes over "a". The 500 ms go to "b" as the first of the rest, "c" gets 0, and the
  // second "c" finds its result already there.
  results.fillMissingToolResults(1, 500, "Too late");
  const missing = { toolName: "read", result: null, error: "Too late" };
  expect(results.all).toEqual([
    first,
    { ...missing, toolCallId: "b", durationMs: 500 },
    { ...missing, toolCallId: "c", durationMs: 0 },
  ]);
});

it.each([
  ["text", { modelVisible: "text" }],
  [[1], { modelVisible: [1] }],
  [
    { a: 1, _meta: { invocationReceipt: 7 } },
    { modelVisible: { a: 1 }, invocationReceipt: 7 },
  ],
  [
    { a: 1, _meta: { secret: 2 } },
    { modelVisible: { a: 1 }, privateMeta: { secret: 2 } },
  ],
  [{ a: 1, _meta: "odd" }, { modelVisible: { a: 1 } }],
])("The model never sees what a tool tells the application: %j", (result, expected) => {
  expect(splitToolResultMeta(result)).toEqual(expected);
});

describe("A call of a tool", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it("ends with its time", async () => {
    const { signal, timeoutPromise, isTimedOut } = createToolCallTimeout(undefined, 1000);
    vi.advanceTimersByTime(999);
    expect(signal.aborted).toBe(false);
    vi.advanceTimersByTime(1);
    expect(isTimedOut()).toBe(true);
    // The very same error object has to reach both the waiting caller and the tool's signal.
    await expect(timeoutPromise).rejects.toBe(signal.reason);
  });

  it("ends with its run, and not after its own end", () => {
    const run = new AbortController();
    const running = createToolCallTimeout(run.signal, 1000);
    const ended = createToolCallTimeout(run.signal, 1000);
    // Cleaned up before the run stops, so neither the abort nor the 2000 ms may reach this one.
    ended.cleanup();
    run.abort("stopped");
    vi.advanceTimersByTime(2000);
    expect(running.signal.reason).toBe("stopped");
    expect([ended.signal.aborted, ended.isTimedOut()]).toEqual([false, false]);
    // Created after the abort, of which no event will come any more.
    expect(createToolCallTimeout(run.signal, 1000).signal.reason).toBe("stopped");
  });
});
