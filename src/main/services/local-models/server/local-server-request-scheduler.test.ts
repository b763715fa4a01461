import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { LocalServerRequestScheduler } from "./local-server-request-scheduler.ts";
import type { LocalServerSchedulerPolicy } from "./local-server-scheduler-policy.ts";

const POLICY: LocalServerSchedulerPolicy = {
  queueDepth: 2,
  queueWaitTimeoutMs: 1_000,
  requestTimeoutMs: 5_000,
  streamIdleTimeoutMs: 300,
};

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function reasonsOf(scheduler: LocalServerRequestScheduler) {
  return scheduler.getSnapshot().terminalRecords.map(({ terminalReason }) => terminalReason);
}

describe("The queue before the local server", () => {
  it("lets one request through at a time, the user's own first", async () => {
    const scheduler = new LocalServerRequestScheduler(POLICY);
    const first = await scheduler.acquire();
    const order: string[] = [];
    const work = (kind: string, priority: "foreground" | "background") =>
      scheduler.schedule({ kind, priority }, () => void order.push(kind));
    const waiting = [work("index", "background"), work("chat", "foreground")];
    await expect(work("too much", "foreground")).rejects.toMatchObject({ terminalReason: "saturated" });
    expect(order).toEqual([]);
    first.release();
    await Promise.all(waiting);
    expect(order).toEqual(["chat", "index"]);
  });

  it("refuses whoever gives up or waits too long", async () => {
    const scheduler = new LocalServerRequestScheduler(POLICY);
    const gaveUp = { abortSignal: AbortSignal.abort() };
    await expect(scheduler.acquire(gaveUp)).rejects.toThrow("Request was already cancelled before enqueue.");
    const active = await scheduler.acquire({ modelId: "qwen" });
    expect(active.requestId).toBe("local-server-request-2");

    const caller = new AbortController();
    const cancelled = expect(scheduler.acquire({ abortSignal: caller.signal })).rejects.toThrow("cancelled");
    const late = expect(scheduler.acquire()).rejects.toThrow("timed out while queued");
    caller.abort();
    await vi.advanceTimersByTimeAsync(1_000);
    await Promise.all([cancelled, late]);
    expect(scheduler.getSnapshot()).toMatchObject({ activeModelId: "qwen", queuedTotal: 0 });
    expect(reasonsOf(scheduler)).toEqual(["cancelled-before-enqueue", "cancelled-queued", "queue-timeout"]);
  });

  it("keeps the server taken after a time-out until the request has really ended", async () => {
    const scheduler = new LocalServerRequestScheduler(POLICY);
    const { promise: stopped, resolve: stop } = Promise.withResolvers<void>();
    const slow = expect(scheduler.schedule({}, () => stopped)).rejects.toThrow("timed out while active");
    await vi.advanceTimersByTimeAsync(4_990);
    const next = scheduler.acquire();
    await vi.advanceTimersByTimeAsync(10);
    await slow;
    expect(scheduler.getSnapshot()).toMatchObject({
      activeRequestId: "local-server-request-1",
      queuedTotal: 1,
    });

    stop();
    const lease = await next;
    lease.release();
    lease.fail(new Error("too late to count"));
    expect(reasonsOf(scheduler)).toEqual(["request-timeout", "completed"]);
  });

  it("cancels a stream that has gone silent", async () => {
    const scheduler = new LocalServerRequestScheduler(POLICY);
    const lease = await scheduler.acquire({ kind: "stream" });
    lease.startStreamIdleTimer();
    await vi.advanceTimersByTimeAsync(200);
    lease.markStreamActivity();
    await vi.advanceTimersByTimeAsync(200);
    expect(lease.signal.aborted).toBe(false);
    await vi.advanceTimersByTimeAsync(100);
    expect(lease.signal.reason).toMatchObject({ terminalReason: "stream-idle-timeout" });
  });

  it("remembers how the last requests ended", async () => {
    const scheduler = new LocalServerRequestScheduler({ ...POLICY, terminalRecordLimit: 2 });
    await scheduler.schedule({ kind: "forgotten" }, () => {});
    const first = await scheduler.acquire({ kind: "first" });
    const second = scheduler.acquire({ kind: "second", priority: "background" });
    await vi.advanceTimersByTimeAsync(40);
    first.fail(new Error("broken"));
    const lease = await second;
    await vi.advanceTimersByTimeAsync(100);
    lease.release();
    expect(scheduler.getSnapshot().terminalRecords).toEqual([
      expect.objectContaining({ kind: "first", terminalReason: "failed", errorCategory: "failed" }),
      {
        requestId: "local-server-request-3",
        priority: "background",
        kind: "second",
        terminalReason: "completed",
        queueDepthAtEnqueue: 0,
        waitDurationMs: 40,
        activeDurationMs: 100,
      },
    ]);
  });
});
