/*
 * Tests the life of a job's database file on real files in temporary folders: how it is made,
 * opened, filled through a second connection and deleted. Faults of the file itself must come back
 * as an error text, while a path that leads out or a missing data folder makes opening reject.
 * Deleting stays silent even for a path it refuses.
 */
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it } from "vitest";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { connectJobDb } from "./connect-job-db.ts";
import { createJobDb, deleteJobDb, openJobDb } from "./job-db-files.ts";
import { tempJobs } from "./testing/temp-jobs.ts";

it.each([
  ["is missing", undefined, "job DB file missing"],
  [
    "was cut off while it was made",
    (path: string) => new Database(path).exec("CREATE TABLE other (id)").close(),
    "job DB missing tasks table (incomplete creation)",
  ],
  [
    "is no database",
    (path: string) => writeFileSync(path, "x".repeat(5000)),
    "job DB validation failed: file is not a database",
  ],
  [
    "comes from another version",
    (path: string, folder: string, jobId: string) => {
      // Makes a whole database first, so that the version is the only thing wrong with it.
      createJobDb(folder, jobId, "embedding").close();
      new Database(path).exec("PRAGMA user_version = 77").close();
    },
    "job DB schema version mismatch (expected 1, found 77)",
  ],
  [
    "belongs to a job of another type",
    (_path: string, folder: string, jobId: string) => createJobDb(folder, jobId, "graph_projection").close(),
    "job DB augmentation type mismatch (expected embedding, found graph_projection)",
  ],
])("tells when a task database %s", async (_fault, prepare, error) => {
  const folder = tempFolder();
  const jobId = randomUUID();
  const relativePath = `augmentation/${jobId}.db`;
  mkdirSync(join(folder, "augmentation"));
  // For the missing file there is nothing to prepare, and the path stays empty.
  prepare?.(join(folder, relativePath), folder, jobId);
  expect(await openJobDb(folder, relativePath, jobId, "embedding")).toEqual({ error });
});

it("finds damage within a file of the right form", async () => {
  const { folder, createFilled } = tempJobs();
  // 50 texts of 2500 characters come to some 125,000, so the file reaches well beyond the stretch
  // that is overwritten below.
  const { job, jobDb } = await createFilled(Array.from({ length: 50 }, () => "long ".repeat(500)));
  jobDb.close();
  // Moved as if it came from an earlier run, since files of this one are known to be sound.
  const elsewhere = tempFolder();
  mkdirSync(join(elsewhere, "augmentation"));
  const bytes = readFileSync(join(folder, job.jobDbPath));
  // Overwrites bytes 12288 up to 24576. The header at the start stays whole, so the file still
  // passes for a database and the damage has to be found by reading on.
  bytes.fill(0xff, 3 * 4096, 6 * 4096);
  writeFileSync(join(elsewhere, job.jobDbPath), bytes);
  const { error } = await openJobDb(elsewhere, job.jobDbPath, job.jobId, "embedding");
  // SQLite may either answer the check with a description of the damage or throw during it, and
  // the two end up in different messages.
  expect(error).toMatch(/^job DB corrupt: |malformed/);
});

it("keeps to the vault's folder, and waits for it when its drive is away", async () => {
  const folder = tempFolder();
  expect(() => createJobDb(folder, "abc", "embedding")).toThrow("Invalid job ID format (expected UUID): abc");
  // The ID is checked before the folder is made, so a refused job leaves nothing behind.
  expect(readdirSync(folder)).toEqual([]);
  await expect(openJobDb(folder, "../other.db", "id", "embedding")).rejects.toThrow("leads out");
  await expect(openJobDb(join(folder, "gone"), "augmentation/a.db", "id", "embedding")).rejects.toThrow(
    "data folder is missing",
  );
  const precious = join(tempFolder(), "precious.db");
  writeFileSync(precious, "");
  // An absolute path is refused even though the file exists. The refusal is swallowed, so only the
  // surviving file shows it.
  await deleteJobDb(folder, precious);
  expect(existsSync(precious)).toBe(true);
});

it("lets a thread of its own fill the queue, and goes with all that it holds", async () => {
  const { folder, create } = tempJobs();
  const { jobId, jobDbPath } = await create();
  const jobDb = createJobDb(folder, jobId, "embedding");
  const filling = connectJobDb(jobDb.path, jobId);
  filling.insertTask({ taskId: "a", sequence: 0, payloadJson: "[]" });
  filling.close();
  // A task that was written through the other connection is seen here at once. Having tasks
  // doesn't make the queue filled: that is a mark of its own, set once the last task is in.
  expect([jobDb.getTotalTasks(), jobDb.isQueueFilled()]).toEqual([1, false]);
  jobDb.markQueueFilled();
  expect(jobDb.isQueueFilled()).toBe(true);
  jobDb.close();
  expect(() => jobDb.getTotalTasks()).toThrow(`Job database ${jobId} is closed`);
  await deleteJobDb(folder, jobDbPath);
  expect(readdirSync(join(folder, "augmentation"))).toEqual([]);
});
