/*
 * Drives the router with bus events and fake time, and reads what reaches a window through one
 * recorded send function. Events name a registered task by executionId: progress leaves it
 * pending, while completion, a timeout, a missing window or destroying the router ends it. Events
 * that fit no task still reach a window if their metadata names one.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { ShellWindow } from "../../../shell/api/window.ts";
import { AsyncCompletionRouter, type AsyncTaskRecord } from "./async-completion-router.ts";
import { type BusEventMetadata, createBusEvent } from "./bus-event.ts";
import { SSEventType } from "./ss-event-type.ts";

const send = vi.fn();
const openWindow = {
  isDestroyed: () => false,
  page: { send, isDestroyed: () => false },
} as unknown as ShellWindow;
const windows = {
  getMainWindow: () => undefined,
  getWindow: () => undefined,
  // Only the id "7" finds a window, so a task for "8" belongs to one that is gone.
  getWindowById: (id: string) => (id === "7" ? openWindow : undefined),
};

function task(id: string, fields: Partial<AsyncTaskRecord> = {}): AsyncTaskRecord {
  return {
    id,
    correlationId: `${id}-correlation`,
    windowId: "7",
    channel: "notes:export:completion",
    operation: "notes:export",
    registeredAt: Date.now(),
    metadata: { handler: "notes" },
    ...fields,
  };
}

function pointToPoint(type: string, data: unknown, metadata: BusEventMetadata) {
  return createBusEvent({
    type,
    category: "SYSTEM",
    severity: "info",
    data,
    metadata: { routingMode: "point-to-point", ...metadata },
  });
}

describe("AsyncCompletionRouter", () => {
  let router: AsyncCompletionRouter;

  beforeEach(() => {
    vi.useFakeTimers();
    router = new AsyncCompletionRouter(windows);
  });

  afterEach(() => {
    // Destroying comes before clearing because it sends a failure for each pending task, which
    // would otherwise count in the next case.
    router.destroy();
    send.mockClear();
    vi.useRealTimers();
  });

  it("delivers progress and then the completion, after which the task is gone", () => {
    router.registerTask(task("t1"));
    vi.advanceTimersByTime(250);
    router.route(pointToPoint("notes:export:progress", { result: 40 }, { executionId: "t1" }));
    expect(router.getStatus().taskIds).toEqual(["t1"]);

    const done = { result: "file", metadata: { pages: 3 } };
    router.route(
      pointToPoint(SSEventType.IPC_ASYNC_TASK_COMPLETED, done, { executionId: "t1", windowId: "7" }),
    );
    // The task's metadata and the event's are merged, and the duration of 250 is the time since
    // registeredAt.
    expect(send).toHaveBeenLastCalledWith("notes:export:completion", {
      type: "ASYNC_COMPLETION",
      taskId: "t1",
      operation: "notes:export",
      correlationId: "t1-correlation",
      result: "file",
      error: undefined,
      metadata: { handler: "notes", pages: 3, completedAt: Date.now(), duration: 250 },
    });
    expect(router.getStatus()).toEqual({ pendingTasks: 0, taskIds: [], oldestTask: undefined });

    // The same event again finds no task, so its data goes out unwrapped on a channel made from
    // the execution id.
    router.route(
      pointToPoint(SSEventType.IPC_ASYNC_TASK_COMPLETED, done, { executionId: "t1", windowId: "7" }),
    );
    expect(send).toHaveBeenLastCalledWith("task:t1:complete", done);
  });

  it("tells the window once that a task timed out", () => {
    router.registerTask(task("t1", { timeout: 1000 }));
    vi.advanceTimersByTime(999);
    expect(send).not.toHaveBeenCalled();
    // Runs far past the limit of 1000 ms to show that no second message follows the first.
    vi.advanceTimersByTime(120_000);
    expect(send).toHaveBeenCalledOnce();
    expect(send.mock.lastCall?.[1]).toMatchObject({
      error: { message: "Task timed out after 1000ms" },
      metadata: { timeout: true, duration: 1000 },
    });
    expect(router.getStatus().pendingTasks).toBe(0);
  });

  it("gives a task that is registered again its full time", () => {
    router.registerTask(task("t1", { timeout: 1000 }));
    vi.advanceTimersByTime(900);
    // By the end 1800 ms have passed since the first registration but only 900 since this one, so
    // the earlier timer must no longer count.
    router.registerTask(task("t1", { timeout: 1000 }));
    vi.advanceTimersByTime(900);
    expect(send).not.toHaveBeenCalled();
  });

  it("drops the task of a window that is gone", () => {
    router.registerTask(task("t1", { windowId: "8" }));
    router.route(pointToPoint("notes:export:progress", {}, { executionId: "t1" }));
    expect(router.getStatus().pendingTasks).toBe(0);
  });

  // The window id may be a number or a string, and a channel in the metadata takes precedence over
  // the event's type.
  it.each([
    ["the named channel", { windowId: 7, channel: "notes:done" }, "notes:done"],
    ["the event's type", { windowId: "7" }, "notes:exported"],
    ["no window at all", { executionId: "unknown" }, undefined],
    ["nobody", {}, undefined],
  ])("sends an event without a task to %s", (_where, metadata, channel) => {
    router.route(pointToPoint("notes:exported", { id: 1 }, metadata));
    expect(send.mock.calls).toEqual(channel ? [[channel, { id: 1 }]] : []);
  });

  it("reports the oldest task, and fails all that are pending when destroyed", () => {
    router.registerTask(task("young"));
    // Registered second but dated earlier, so the oldest task must be found by registeredAt and
    // not by order of registration.
    router.registerTask(task("old", { registeredAt: Date.now() - 500 }));
    expect(router.getStatus().oldestTask).toEqual({ id: "old", age: 500 });
    router.destroy();
    expect(send.mock.calls.map(([, message]) => message.taskId)).toEqual(["young", "old"]);
    // A timer left behind would fire later for a task that has already been failed.
    expect(vi.getTimerCount()).toBe(0);
  });
});
