import { expect, it } from "vitest";
import { AugmentationJobRegistry, type JobFilter } from "./augmentation-job-registry.ts";
import { tempJobs, VAULT_ID } from "./testing/temp-jobs.ts";

it("keeps what a job waits for until it runs again, and the times of its first start and its end", async () => {
  const { vault, create } = tempJobs();
  let now = 1000;
  const registry = new AugmentationJobRegistry(
    () => vault,
    () => now,
  );
  const { jobId } = await create();
  expect(await registry.transitionStatus(jobId, "pending", "running")).toBe(true);
  now = 2000;
  expect(await registry.pauseJob(jobId, "wait_for_quota", 9000)).toBe(true);
  expect(await registry.transitionStatus(jobId, "paused", "pending_resume")).toBe(true);
  expect(registry.getJob(jobId)).toMatchObject({ pauseReason: "wait_for_quota", resumeAfter: 9000 });

  expect(await registry.transitionStatus(jobId, "pending_resume", "running")).toBe(true);
  const running = {
    status: "running",
    pauseReason: null,
    resumeAfter: null,
    startedAt: 1000,
    updatedAt: 2000,
  };
  expect(registry.getJob(jobId)).toMatchObject({ ...running, completedAt: null });
  expect(await registry.completeJob(jobId)).toBe(true);
  expect(registry.getJob(jobId)).toMatchObject({ status: "completed", completedAt: 2000 });
  now = 9000;
  expect(await registry.discountCompletedJobs(VAULT_ID, "embedding", "lost")).toBe(true);
  expect(registry.getJob(jobId)).toMatchObject({ errorSummary: "lost", updatedAt: 2000 });
});

it("lets one of two win who race for a job, and never wakes one that has ended", async () => {
  const { registry, create } = tempJobs();
  const { jobId } = await create();
  const moves = [
    registry.transitionStatus(jobId, "pending", "running"),
    registry.transitionStatus(jobId, "pending", "cancelled"),
  ];
  expect(await Promise.all(moves)).toEqual([true, false]);
  await registry.completeJob(jobId);
  expect(await registry.failJob(jobId, "too late: token=abc123")).toBe(false);
  expect(registry.getJob(jobId)).toMatchObject({
    status: "completed",
    errorSummary: "too late: token=[secret]",
  });
});

it("has one active job of a type in each datastore", async () => {
  const { registry, create } = tempJobs();
  const { jobId } = await create({ datastoreGuid: "notes" });
  await expect(create({ datastoreGuid: "notes" })).rejects.toThrow("UNIQUE");
  await create({ datastoreGuid: "notes", augmentationType: "graph_projection" });
  expect(registry.findActiveJob("embedding", "notes")?.jobId).toBe(jobId);
  await registry.transitionStatus(jobId, "pending", "cancelled");
  await create({ datastoreGuid: "notes" }, "no JSON");
  expect(registry.findActiveJob("embedding", "notes")).toMatchObject({
    actorType: "user",
    actorId: "unknown",
  });
});

it("lists the newest jobs that fit, and finds the oldest first", async () => {
  const { registry, create } = tempJobs();
  const first = await create();
  const second = await create();
  const graph = await create({ augmentationType: "graph_projection" });
  await registry.transitionStatus(second.jobId, "pending", "running");
  const list = (filter?: JobFilter) => registry.listJobs(VAULT_ID, filter).map(({ jobId }) => jobId);
  expect(list()).toEqual([graph.jobId, second.jobId, first.jobId]);
  expect(list({ limit: 1, statuses: [] })).toEqual([graph.jobId]);
  expect(list({ statuses: ["running", "pending"], status: "running" })).toEqual([second.jobId]);
  expect(registry.listJobs("vault-2b")).toEqual([]);
  expect(registry.findPendingJobs("embedding", VAULT_ID).map(({ jobId }) => jobId)).toEqual([first.jobId]);
  expect(registry.countRunningJobs("embedding", VAULT_ID)).toBe(1);
});
