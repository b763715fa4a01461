/*
 * Holds the in-memory and the SQLite store to the same expectations, so that the runtime can work
 * with either. The shared tests run once for each store, with one opened before every test. Those
 * at the end concern the SQLite store alone: how it reads damaged rows and how it ends jobs left
 * by an earlier process. The helper job gives a complete new job, of which a test changes just the
 * members it is about.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { applicationDatabase } from "../../../database/testing/application-database.ts";
import type { ActionWorkStore, NewActionWorkJob } from "./action-work-store.ts";
import { InMemoryActionWorkStore } from "./in-memory-action-work-store.ts";
import { SqliteActionWorkStore } from "./sqlite-action-work-store.ts";

const job = (changes: Partial<NewActionWorkJob> = {}): NewActionWorkJob => ({
  jobId: "job-1",
  actionId: "text.translate",
  vaultId: "vault-1",
  actorId: "user-1",
  actorType: "user",
  surface: "in-app",
  invocationId: "invocation-1",
  executionMode: "durable",
  persistenceMode: "durable-job",
  ...changes,
});

const openDatabase = async () => (await applicationDatabase("agent-receipts")).connection;

describe.each([
  ["InMemoryActionWorkStore", async () => new InMemoryActionWorkStore()],
  [
    "SqliteActionWorkStore",
    async () => {
      // Opened once, outside the callback, so that all calls of the store reach the same database.
      const connection = await openDatabase();
      return new SqliteActionWorkStore(() => connection);
    },
  ],
])("%s", (_name, open) => {
  let store: ActionWorkStore;
  beforeEach(async () => {
    store = await open();
  });

  it("keeps a job and merges what changes", async () => {
    const created = await store.createJob(job({ metadata: { a: 1 }, idempotencyKey: "once" }));
    // Compares the whole job, so a new one must have no start, end, error or result yet.
    expect(created).toEqual({
      ...job({ metadata: { a: 1 }, idempotencyKey: "once" }),
      status: "queued",
      progress: { completed: 0, total: 0 },
      cancelRequested: false,
      createdAt: expect.any(Number),
      updatedAt: created.createdAt,
    });
    await store.updateJob("job-1", { progress: { completed: 2, total: 5 }, status: "running", startedAt: 7 });
    // An undefined member counts as absent: completed stays 2 and total 5, while the message is
    // added. The metadata grows from { a: 1 } to { a: 1, b: 2 }.
    await store.updateJob("job-1", {
      progress: { completed: undefined, message: "Page 3" },
      metadata: { b: 2 },
    });
    // Names neither status nor progress, so both must outlast it.
    await store.updateJob("job-1", { error: { type: "sink-failed", message: "Full" }, result: [1] });
    expect(await store.getJob("job-1")).toMatchObject({
      status: "running",
      startedAt: 7,
      progress: { completed: 2, total: 5, message: "Page 3" },
      metadata: { a: 1, b: 2 },
      error: { type: "sink-failed", message: "Full" },
      result: [1],
    });
  });

  it("lists the newest jobs that match every criterion", async () => {
    await store.createJob(job());
    await store.createJob(job({ jobId: "job-2", vaultId: "vault-2" }));
    await store.createJob(job({ jobId: "job-3" }));
    await store.updateJob("job-3", { status: "failed" });
    const idsOf = async (filter = {}) => (await store.listJobs(filter)).map(({ jobId }) => jobId);
    // The jobs can be created within the same millisecond, so their time alone would not settle
    // this order.
    expect(await idsOf()).toEqual(["job-3", "job-2", "job-1"]);
    expect(await idsOf({ limit: 1 })).toEqual(["job-3"]);
    // The vault rules out job-2 and the status job-3; the undefined actionId is no criterion.
    expect(await idsOf({ vaultId: "vault-1", status: "queued", actionId: undefined })).toEqual(["job-1"]);
  });

  it("keeps results in their order, of known jobs only", async () => {
    await store.createJob(job());
    const result = { jobId: "job-1", sinkType: "derived-block", status: "persisted" } as const;
    // The id "b" is stored before "a", so that sorting by id would show.
    await store.appendResult({ ...result, resultId: "b", ref: "block-1", payload: { length: 3 } });
    await store.appendResult({ ...result, resultId: "a" });
    const results = await store.listResults("job-1");
    expect(results.map(({ resultId }) => resultId)).toEqual(["b", "a"]);
    expect(results[0]).toMatchObject({ ref: "block-1", payload: { length: 3 } });
    expect(await store.listResults("job-2")).toEqual([]);
    await expect(store.appendResult({ ...result, resultId: "c", jobId: "job-2" })).rejects.toThrow();
    // Even a patch that changes nothing is refused for an unknown job.
    await expect(store.updateJob("job-2", {})).rejects.toThrow("Action work job 'job-2' not found");
    // The id job-1 is taken already.
    await expect(store.createJob(job())).rejects.toThrow();
  });
});

describe("SqliteActionWorkStore", () => {
  it("reads damaged rows as far as they can be told", async () => {
    const connection = await openDatabase();
    const store = new SqliteActionWorkStore(() => connection);
    const circular: Record<string, unknown> = {};
    // JSON can't express an object that contains itself; the job is still created, with a marker
    // in place of its metadata.
    circular.self = circular;
    expect(await store.createJob(job({ metadata: circular }))).toMatchObject({
      metadata: { __unserializable: true },
    });
    // Leaves an error type without a message, and a result that is not valid JSON. Both are
    // dropped on reading, and the job is still returned.
    connection.run("UPDATE action_work_jobs SET error_type = 'handler-failed', result_json = '{'");
    const damaged = await store.getJob("job-1");
    expect(damaged).not.toHaveProperty("error");
    expect(damaged).not.toHaveProperty("result");
    // A status can't be left out like those members, so reading fails instead.
    connection.run("UPDATE action_work_jobs SET status = 'paused'");
    await expect(store.getJob("job-1")).rejects.toThrow(
      "Invalid action-work status 'paused' in persisted row",
    );
  });

  it("ends what an earlier process has left unfinished", async () => {
    const connection = await openDatabase();
    const store = new SqliteActionWorkStore(() => connection);
    // Each job has its status as its id, which lets the checks below look it up by what it was.
    for (const status of ["queued", "running", "canceling", "succeeded"] as const) {
      await store.createJob(job({ jobId: status }));
      await store.updateJob(status, { status });
    }
    await store.endUnfinishedJobs("Kestrune was closed");
    const error = { type: "handler-failed", message: "Kestrune was closed" };
    expect(await store.getJob("queued")).toMatchObject({ status: "failed", error });
    expect(await store.getJob("running")).toMatchObject({ status: "failed", error });
    // Its cancellation had been asked for, so it ends as canceled and without an error, unlike the
    // queued and the running job.
    const canceled = await store.getJob("canceling");
    expect(canceled).toMatchObject({ status: "canceled", completedAt: expect.any(Number) });
    expect(canceled).not.toHaveProperty("error");
    // A job that had ended before is not touched.
    expect(await store.getJob("succeeded")).toMatchObject({ status: "succeeded" });
  });
});
