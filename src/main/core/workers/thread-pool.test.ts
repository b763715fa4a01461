/*
 * Runs real threads with the small scripts in `testing` to see that a pool survives both an idle
 * thread's failure and a script that is missing.
 */
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import { ThreadPool } from "./thread-pool.ts";

it("outlives threads that fail while they have nothing to do", async () => {
  const log = vi.spyOn(OTelLoggerFactory.getLogger("kestrune.core.workers"), "error").mockReturnValue();
  // Otherwise an idle thread sleeps too deeply to fail.
  const options = { atomics: "disabled", idleTimeout: 60_000 } as const;
  const pool = new ThreadPool({ filename: findScript("failing-worker.ts"), ...options });
  onTestFinished(() => pool.destroy());
  // The second round shows that a new thread starts after the first has died.
  for (const answer of ["first", "second"]) {
    expect(await pool.run(answer)).toBe(answer);
    // Waits until the failed thread is gone, so that the next task can't land on it.
    await vi.waitFor(() => expect(pool.threads).toEqual([]));
  }
  expect(log).toHaveBeenCalledTimes(2);
});

it("fails the tasks of a script that can't be loaded", async () => {
  const pool = new ThreadPool({ filename: findScript("missing-worker.ts") });
  onTestFinished(() => pool.destroy());
  // The second task must be rejected as well, not left waiting after the first.
  for (const task of ["first", "second"]) await expect(pool.run(task)).rejects.toThrow("missing-worker.ts");
});

function findScript(name: string): string {
  return join(import.meta.dirname, "testing", name);
}
