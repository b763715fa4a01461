/*
 * Schedules three tasks with the same delay on fake timers: one throws at once, one rejects and
 * one succeeds. Both failures must be logged in the same form, with the task's name and the error,
 * and neither may keep the third from running.
 */
import { expect, it, onTestFinished, vi } from "vitest";
import { BackgroundTaskScheduler } from "./background-task-scheduler.ts";

it("logs tasks that fail, at once or later, and runs the others", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const error = new Error("The disk is gone");
  const fail = () => {
    throw error;
  };
  const run = vi.fn();
  new BackgroundTaskScheduler(logger).schedule([
    { name: "at once", delayMs: 5, run: fail },
    { name: "later", delayMs: 5, run: async () => fail() },
    { name: "sound", delayMs: 5, run },
  ]);
  await vi.advanceTimersByTimeAsync(5);
  expect(run).toHaveBeenCalledOnce();
  expect(logger.error.mock.calls).toEqual(
    ["at once", "later"].map((task) => ["Background task failed", { task, error }]),
  );
});
