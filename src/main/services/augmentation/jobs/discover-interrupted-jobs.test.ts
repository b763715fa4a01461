/*
 * Checks what recovery makes of jobs that were cut off, by looking at the job's record, its task
 * database file and the list of resumable jobs. Most tests only imitate the end of the process:
 * they leave a job marked as running and call the recovery in the same process. The last one kills
 * real child processes and counts what was done in the end.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { setUpConnection } from "../../../database/connection/set-up-connection.ts";
import { createVaultIndexes, createVaultTables } from "../../../database/vault/schema/create-vault-schema.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { type AugmentationType, RECOVERY_LIMIT } from "./augmentation-job.ts";
import type { RecoveryOptions } from "./context-snapshot.ts";
import { discoverInterruptedJobs } from "./discover-interrupted-jobs.ts";
import { findResumableJobs } from "./find-resumable-jobs.ts";
import { createJobDb } from "./job-db-files.ts";
import { BY_USER, type TempJobs, tempJobs, VAULT_ID } from "./testing/temp-jobs.ts";

/** A job that was at work when the process ended. */
async function interruptedJob(
  jobs: TempJobs,
  snapshot = BY_USER,
  augmentationType: AugmentationType = "embedding",
) {
  // Takes the same steps as a real start, then stops. The task database is closed again because
  // recovery opens the file itself, and the job stays "running" with nobody working on it.
  const job = await jobs.create({ augmentationType }, snapshot);
  createJobDb(jobs.folder, job.jobId, augmentationType).close();
  await jobs.registry.transitionStatus(job.jobId, "pending", "running");
  return { ...job, file: join(jobs.folder, job.jobDbPath) };
}

function recover({ registry, folder, logger }: TempJobs, options?: RecoveryOptions) {
  return discoverInterruptedJobs(registry, VAULT_ID, folder, logger, options);
}

const by = (actorType: string) => JSON.stringify({ actorType, actorId: "a", vaultId: VAULT_ID });

// Each row gives the snapshot, the type, the options and the status expected after one recovery.
// The plugin's row has projections allowed on purpose, to show that the option doesn't help a
// plugin. The snapshot "{}" is valid JSON but lacks the required fields.
it.each<[string, string, AugmentationType, RecoveryOptions, string]>([
  ["a user's job", by("user"), "embedding", {}, "pending_resume"],
  ["an agent's job", by("agent"), "embedding", {}, "pending_resume"],
  ["a plugin's job", by("plugin"), "graph_projection", { allowGraphProjectionResume: true }, "cancelled"],
  ["an embedding job of the application", by("app"), "embedding", {}, "cancelled"],
  ["a projection", by("app"), "graph_projection", { allowGraphProjectionResume: true }, "pending_resume"],
  ["a projection that is switched off", by("app"), "graph_projection", {}, "cancelled"],
  ["a job of nobody", "{}", "embedding", {}, "cancelled"],
])("decides what becomes of %s", async (_what, snapshot, type, options, status) => {
  const jobs = tempJobs();
  const { jobId, file } = await interruptedJob(jobs, snapshot, type);
  const goesOn = status === "pending_resume";
  // A refused job still counts as discovered, and its recovery count stays 0, because the count
  // only rises for a job that may go on.
  expect(await recover(jobs, options)).toMatchObject({ discovered: 1, markedPendingResume: goesOn ? 1 : 0 });
  expect(jobs.registry.getJob(jobId)).toMatchObject({ status, recoveryCount: goesOn ? 1 : 0 });
  expect(existsSync(file)).toBe(goesOn);
  expect(findResumableJobs(jobs.registry, VAULT_ID, options)).toHaveLength(goesOn ? 1 : 0);
  // What waits from an earlier start is cancelled too once it may not go on.
  if (type === "graph_projection" && goesOn) {
    // The job is "pending_resume" by now. Recovery checks the actor again before it leaves such a
    // job alone, so calling it without the option cancels the job.
    await recover(jobs, {});
    expect(jobs.registry.getJob(jobId)?.status).toBe("cancelled");
  }
});

it("gives up a job at which the process has ended too often, and one whose tasks are lost", async () => {
  const jobs = tempJobs();
  const lost = await interruptedJob(jobs);
  // An empty file opens as an empty SQLite database, so what recovery notices is the missing
  // table, not a missing file.
  writeFileSync(lost.file, "");
  const fatal = await interruptedJob(jobs);
  // Each round recovers the job, which raises its count by one, and sets it to work again. After 5
  // rounds it is running with a count of 5, so the sixth recovery, below, gives it up.
  for (let start = 1; start <= RECOVERY_LIMIT; start += 1) {
    await recover(jobs);
    expect(await jobs.registry.transitionStatus(fatal.jobId, "pending_resume", "running")).toBe(true);
  }
  // Only one failure is counted here, because the job with the lost tasks already failed in the
  // first round.
  expect(await recover(jobs)).toMatchObject({ markedFailed: 1 });
  const errorSummary = `exceeded maximum recovery attempts (${RECOVERY_LIMIT})`;
  expect(jobs.registry.getJob(fatal.jobId)).toMatchObject({ status: "failed", errorSummary });
  expect(jobs.registry.getJob(lost.jobId)?.errorSummary).toMatch(
    "job state lost: job DB missing tasks table",
  );
  expect([fatal.file, lost.file].some(existsSync)).toBe(false);
});

it("leaves jobs waiting however often the application starts meanwhile", async () => {
  const jobs = tempJobs();
  const { registry } = jobs;
  const quota = await interruptedJob(jobs);
  const credentials = await interruptedJob(jobs);
  const storage = await interruptedJob(jobs);
  // Runs 6 times, one more than the limit, so a count that rose at each start would have failed
  // the jobs. It doesn't rise, because a paused job wasn't at work.
  for (let start = 0; start <= RECOVERY_LIMIT; start += 1) {
    await registry.pauseJob(quota.jobId, "wait_for_quota", 90_000);
    await registry.pauseJob(credentials.jobId, "credentials_expired");
    await registry.pauseJob(storage.jobId, "secure_storage_locked");
    await recover(jobs);
  }
  expect(registry.listJobs(VAULT_ID).map(({ recoveryCount }) => recoveryCount)).toEqual([0, 0, 0]);
  // With the clock at 30,000 and the quota due at 90,000, 60,000 ms are left to wait. The job with
  // expired credentials is missing from the list, since it waits for the user. The one that waited
  // for the secure storage gets the default delay, whose length doesn't matter here.
  const resumable = findResumableJobs(registry, VAULT_ID, {}, 30_000);
  expect(resumable.map(({ job, delayMs }) => [job.jobId, delayMs])).toEqual([
    [quota.jobId, 60_000],
    [storage.jobId, expect.any(Number)],
  ]);
});

it("removes the tasks of a job whose end was cut off", async () => {
  const jobs = tempJobs();
  const ended = await interruptedJob(jobs);
  // Completes the job in the registry only and leaves its file, as if the process had ended
  // between the two steps.
  await jobs.registry.completeJob(ended.jobId);
  // A task database that belongs to no job in the registry. While it is new it has to stay; once
  // its times are set back to 1970, the next recovery removes it.
  const foreign = join(jobs.folder, "augmentation/11111111-1111-4111-8111-111111111111.db");
  writeFileSync(foreign, "");
  await recover(jobs);
  expect([existsSync(ended.file), existsSync(foreign)]).toEqual([false, true]);
  utimesSync(foreign, 0, 0);
  await recover(jobs);
  expect(existsSync(foreign)).toBe(false);
});

it("loses and doubles no task, whenever the process is killed", { timeout: 60_000 }, async () => {
  // The vault is a real file here, because the child processes have to open the same database as
  // the test.
  const databasePath = join(tempFolder(), "vault.db");
  const raw = new Database(databasePath);
  onTestFinished(() => void raw.close());
  setUpConnection(raw);
  const vault = new QueryConnection(raw);
  createVaultTables(vault);
  createVaultIndexes(vault);
  const jobs = tempJobs(vault);
  const records = Array.from({ length: 16 }, (_, index) => index);
  // Two tasks with the records 0 to 7 and 8 to 15.
  const { job, jobDb } = await jobs.createFilled([records.slice(0, 8), records.slice(8)]);
  await jobs.registry.transitionStatus(job.jobId, "pending", "running");

  const script = join(import.meta.dirname, "testing/doomed-job.ts");
  let kills = 0;
  while (jobs.registry.getJob(job.jobId)?.status !== "completed") {
    // Each time at another point of the work, but late enough to get on.
    const writes = String(12 + (kills % 5));
    const child = spawn(process.execPath, [script, databasePath, jobs.folder, writes], { stdio: "inherit" });
    const [code, signal] = await once(child, "exit");
    // A child either finishes with code 0 or dies by SIGKILL. An exit with another code, such as 1
    // after an uncaught error, fails the test here instead of passing for a kill.
    expect(signal ?? code).toBe(code === 0 ? 0 : "SIGKILL");
    kills += signal ? 1 : 0;
    // The kills are deliberate and may exceed the recovery limit, at which the job would be given
    // up as failed and never become "completed".
    vault.run("UPDATE augmentation_jobs SET recovery_count = 0");
  }
  // Guards against a run that passes without having been interrupted often enough to prove
  // anything.
  expect(kills).toBeGreaterThan(3);
  jobDb.close();
  const tasks = new QueryConnection(new Database(join(jobs.folder, job.jobDbPath), { readonly: true }));
  const done = tasks.all<{ payload: string }>(
    "SELECT payload_json AS payload FROM tasks WHERE status = 'completed'",
  );
  tasks.raw.close();
  // Compares records, not tasks, so the result doesn't depend on how they are divided among the
  // tasks. A lost record leaves a gap and a doubled one appears twice. The sort needs its
  // comparison, as the default one would put 10 before 2.
  const embedded = done.flatMap(({ payload }): number[] => JSON.parse(payload));
  expect(embedded.sort((one, other) => one - other)).toEqual(records);
});
