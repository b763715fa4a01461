/*
 * Runs the real pool against small worker scripts written to a temporary folder, so that a failed
 * migration, a cancelled task and a script that can't be loaded are seen as a caller of execute
 * sees them.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { planFor } from "../migrations/testing/plan-for.ts";
import { MigrationWorkerPool } from "./migration-worker-pool.ts";

/**
 * The given text becomes the body of the worker's default export. The pool is shut down when the
 * test ends, whether it passed or not.
 */
function poolRunning(script: string): MigrationWorkerPool {
  const workerPath = join(tempFolder(), "worker.mjs");
  writeFileSync(workerPath, `export default () => { ${script} };`);
  const pool = new MigrationWorkerPool({ workerPath });
  onTestFinished(() => pool.shutdown());
  return pool;
}

it("answers a failed migration, whether or not somebody listens", async () => {
  const failure = { success: false, errors: [{ message: "no space" }] };
  const pool = poolRunning(`return ${JSON.stringify(failure)}`);
  expect(await pool.execute(planFor())).toEqual(failure);
  // Listening starts after the first run, so the single notice expected below belongs to the
  // second.
  const heard: unknown[] = [];
  pool.on("failed", (notice) => heard.push(notice));
  expect(await pool.execute(planFor())).toEqual(failure);
  expect(heard).toMatchObject([{ pipelineId: "pipeline", error: { message: "no space" } }]);
});

it("ends a running task when it is cancelled", async () => {
  const pool = poolRunning("return new Promise((resolve) => setTimeout(resolve, 60_000))");
  expect(pool.cancel()).toBe(false);
  const running = pool.execute(planFor());
  // execute has already run up to its first await, so there is a task to cancel although nothing
  // was awaited yet.
  expect(pool.cancel()).toBe(true);
  await expect(running).rejects.toThrow("Migration pipeline cancelled");
});

it("fails when the script cannot be loaded", async () => {
  const pool = new MigrationWorkerPool({ workerPath: join(tempFolder(), "missing.mjs") });
  onTestFinished(() => pool.shutdown());
  await expect(pool.execute(planFor())).rejects.toThrow("missing.mjs");
});
