/*
 * Checks the log entry of a failing operation and that its caller still gets the failure.
 */
import { expect, it, vi } from "vitest";
import { createOperationTimer } from "./operation-timer.ts";

it("logs how long a failing operation took and passes the failure on", async () => {
  const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  const failure = new Error("The soil is frozen");
  // The clock is read once at the start and once at the end: 112.6 - 100 = 12.6, which is logged
  // as 13.
  const now = vi.spyOn(performance, "now").mockReturnValueOnce(100).mockReturnValueOnce(112.6);
  const timer = createOperationTimer(logger, { scope: "garden" });
  // Compares by identity, so wrapping the error would fail the test.
  await expect(timer.trackAsync("dig", () => Promise.reject(failure))).rejects.toBe(failure);
  now.mockRestore();
  expect(logger.error).toHaveBeenCalledWith("Timed operation failed", {
    operation: "dig",
    scope: "garden",
    durationMs: 13,
    error: failure,
  });
});
