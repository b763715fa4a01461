/*
 * Drives the execution loop with a job database and registry from tempJobs and a runner whose
 * executeTask each test supplies. The helper run() brings the job to running and starts a new
 * loop, so calling it again on the same job plays the part of a resumption. The tests compare
 * three things: the outcome, the state of the tasks in the job's database and the figures in the
 * registry. Time is faked, so waits between attempts pass at once.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { AuthenticationError } from "../../../core/errors/authentication-error.ts";
import { HttpError } from "../../../core/errors/http-error.ts";
import { NetworkError } from "../../../core/errors/network-error.ts";
import { RateLimitError } from "../../../core/errors/rate-limit-error.ts";
import { TimeoutError } from "../../../core/errors/timeout-error.ts";
import type { AugmentationTask } from "./augmentation-job-db.ts";
import { type AugmentationRunner, type AugmentationTaskResult, JobStopped } from "./augmentation-runner.ts";
import { type JobLoopCallbacks, runJobExecutionLoop } from "./run-job-execution-loop.ts";
import { type FilledJob, type TempJobs, tempJobs } from "./testing/temp-jobs.ts";

/**
 * A fixed start lets the tests work out resumeAfter to the millisecond.
 */
const NOW = 1_700_000_000_000;
const COMPLETED: AugmentationTaskResult = { status: "completed" };

beforeEach(() => {
  // Only the date and timeouts are faked. setImmediate stays real, since the loop yields through
  // it after each task.
  vi.useFakeTimers({ now: NOW, toFake: ["Date", "setTimeout", "clearTimeout"] });
  // Moves the clock on to the next timer by itself, so a wait between two attempts ends without
  // the test having to advance the time.
  vi.setTimerTickMode("nextTimerAsync");
});
afterEach(() => void vi.useRealTimers());

type Execute = (task: AugmentationTask) => AugmentationTaskResult | Promise<AugmentationTaskResult>;

/** Starts the job, or has it go on. */
async function run(
  { registry }: TempJobs,
  { job, jobDb, context }: FilledJob,
  execute: Execute,
  callbacks?: JobLoopCallbacks,
) {
  const { jobId } = job;
  // Takes the present status from the registry, so the same helper works for a job that is pending
  // and for one that was paused.
  await registry.transitionStatus(jobId, registry.getJob(jobId)!.status, "running");
  // The loop fetches pending tasks only, so one that an earlier run left as running would be
  // passed over without this.
  jobDb.resetRunningTasks();
  const runner: AugmentationRunner = {
    augmentationType: job.augmentationType,
    // The loop calls neither this nor finalize: the queue was filled by createFilled, and
    // finishing is left to the caller.
    populateTaskQueue: async () => {},
    // Being async, it turns a throw of a plain function into a rejection, which is what the loop
    // awaits.
    executeTask: async (_context, task) => execute(task),
    finalize: async () => {},
  };
  return runJobExecutionLoop(context, runner, job, callbacks);
}

function throwing(error: Error): Execute {
  return () => {
    throw error;
  };
}

it("runs all tasks in their order and counts what became of them", async () => {
  const jobs = tempJobs();
  // 25 tasks need three batches of 10, 10 and 5, so the order is also tested across the borders
  // between batches.
  const filled = await jobs.createFilled(Array.from({ length: 25 }, (_, index) => index));
  const order: number[] = [];
  const onProgress = vi.fn();
  const execute = ({ sequence }: AugmentationTask): AugmentationTaskResult => {
    order.push(sequence);
    if (sequence === 3) return { status: "failed", errorMessage: "unreadable" };
    // An error without a known remedy fails the task at once. The order below shows that it isn't
    // tried again.
    if (sequence === 4) throw new Error("a fault of the runner");
    return sequence === 5 ? { status: "skipped", reason: "empty" } : COMPLETED;
  };
  expect(await run(jobs, filled, execute, { onProgress })).toBe("completed");
  expect(order).toEqual(Array.from({ length: 25 }, (_, index) => index));
  expect(filled.jobDb.getTaskCounts()).toMatchObject({ completed: 22, failed: 2, skipped: 1, pending: 0 });
  // A skipped task counts as done: 22 completed and 1 skipped make 23, and with the 2 failed ones
  // all 25 are accounted for.
  expect(onProgress).toHaveBeenLastCalledWith(23, 2, 25);
  const progress = { completedTasks: 23, failedTasks: 2, totalTasks: 25 };
  expect(jobs.registry.getJob(filled.job.jobId)).toMatchObject(progress);
});

it("counts no preparation as work that is done", async () => {
  const jobs = tempJobs();
  const filled = await jobs.createFilled(["a", "b"]);
  // A sequence below zero marks a preparation. It is inserted last here but runs first, ahead of
  // sequences 0 and 1.
  filled.jobDb.insertTask({ taskId: "clean-up", sequence: -1, payloadJson: "{}" });
  const order: string[] = [];
  const execute = ({ taskId }: AugmentationTask): AugmentationTaskResult => {
    // push answers with the new length, so the second call is the one that fails: the preparation
    // has succeeded by then, and the first real task has not.
    if (order.push(taskId) === 2) throw new RateLimitError("slow down");
    return COMPLETED;
  };
  const progress = () => {
    const { completedTasks, totalTasks } = jobs.registry.getJob(filled.job.jobId)!;
    return [completedTasks, totalTasks];
  };
  expect(await run(jobs, filled, execute)).toBe("paused");
  // Three tasks are in the queue and one is done, yet the figures are 0 of 2, since a finished
  // preparation is taken off both sides.
  expect(progress()).toEqual([0, 2]);
  expect(await run(jobs, filled, execute)).toBe("completed");
  expect(progress()).toEqual([2, 2]);
  expect(order[0]).toBe("clean-up");
});

/**
 * Only the code matters, since the loop recognises this error by it and not by a class.
 */
const locked = Object.assign(new Error("locked"), { code: "SECURE_STORAGE_LOCKED" });

it.each([
  ["a quota for a while", new RateLimitError("slow down", 30_000), "wait_for_quota", NOW + 30_000],
  ["a quota, who knows for how long", new RateLimitError("slow down"), "wait_for_quota", NOW + 60_000],
  ["credit", new HttpError(402, "Payment Required"), "wait_for_quota", NOW + 900_000],
  ["a key", new AuthenticationError("no key", "not_configured"), "credentials_expired", null],
  ["a valid key", new HttpError(401, "Unauthorized"), "credentials_expired", null],
  ["the secure storage", locked, "secure_storage_locked", null],
])("waits when it lacks %s, as often as it takes", async (_what, error, pauseReason, resumeAfter) => {
  const jobs = tempJobs();
  const filled = await jobs.createFilled(["a", "b"]);
  const onPause = vi.fn();
  // Five pauses are more than the three tries a task has. If a pause used up a try, the task would
  // have failed before the last round.
  for (let attempt = 1; attempt <= 5; attempt += 1) {
    expect(await run(jobs, filled, throwing(error), { onPause })).toBe("paused");
    expect(jobs.registry.getJob(filled.job.jobId)).toMatchObject({
      status: "paused",
      pauseReason,
      resumeAfter,
    });
  }
  // The registry keeps null where there is no time to resume at, while the callback gets
  // undefined.
  expect(onPause).toHaveBeenCalledWith(pauseReason, resumeAfter ?? undefined);
  expect(await run(jobs, filled, () => COMPLETED)).toBe("completed");
  expect(filled.jobDb.getTaskCounts()).toMatchObject({ completed: 2, failed: 0 });
});

it.each([
  ["network", new NetworkError("fetch failed")],
  ["time", new TimeoutError(30_000)],
  ["service", new HttpError(503, "Service Unavailable")],
])("tries a task three times when the %s fails it", async (_what, error) => {
  const jobs = tempJobs();
  const recovering = await jobs.createFilled(["a"]);
  // attempts holds the tries before this one, so 0 and 1 fail and the third try succeeds.
  const recover: Execute = ({ attempts }) => {
    if (attempts < 2) throw error;
    return COMPLETED;
  };
  expect(await run(jobs, recovering, recover)).toBe("completed");
  const hopeless = await jobs.createFilled(["a"]);
  // Three failures stay below the five that pause a job, so the task runs out of tries first. As
  // nothing else was done, the whole job counts as failed.
  expect(await run(jobs, hopeless, throwing(error))).toBe("failed");
  expect(hopeless.jobDb.getTaskCounts()).toMatchObject({ failed: 1 });
});

it("tells how far it came while it waits", async () => {
  const jobs = tempJobs();
  const filled = await jobs.createFilled(["a", "b", "c"]);
  const execute: Execute = ({ sequence }) => {
    if (sequence === 2) throw new RateLimitError("slow down");
    return COMPLETED;
  };
  expect(await run(jobs, filled, execute)).toBe("paused");
  // A paused run leaves before the final write of the figures, so these come from the write that
  // is made before the pause.
  expect(jobs.registry.getJob(filled.job.jobId)).toMatchObject({ completedTasks: 2, totalTasks: 3 });
});

it("pauses for a minute when task after task fails alike, and loses none of them", async () => {
  const jobs = tempJobs();
  const filled = await jobs.createFilled(["a", "b", "c", "d", "e", "f"]);
  // Five different tasks fail once each, and the fifth failure in a row pauses the job before the
  // sixth is tried. None of them has used up its tries by then.
  expect(await run(jobs, filled, throwing(new TimeoutError(1)))).toBe("paused");
  const { pauseReason, resumeAfter } = jobs.registry.getJob(filled.job.jobId)!;
  expect(pauseReason).toBe("wait_for_quota");
  // The waits after the first four failures have moved the clock on, so the exact time isn't known
  // here, only its lower bound.
  expect(resumeAfter).toBeGreaterThanOrEqual(NOW + 60_000);
  expect(filled.jobDb.getTaskCounts()).toMatchObject({ pending: 6 });
  expect(await run(jobs, filled, () => COMPLETED)).toBe("completed");
});

it("cuts what is too large for a service until it fits", async () => {
  const jobs = tempJobs();
  const records = ["a", "b", "c", "too long", "e"];
  // With the first one, these make six payloads in a row that are refused as too large. That is
  // more than the five like failures that pause a job, so completing shows that such refusals
  // aren't counted.
  const others = ["f", "g", "h", "i", "j"].map((record) => ({
    records: [record, record, record],
    model: "m",
  }));
  const filled = await jobs.createFilled([{ records, deleteGuids: ["old"], model: "m" }, ...others]);
  const sent: { records: string[]; deleteGuids?: string[]; model: string }[] = [];
  const execute = ({ payloadJson }: AugmentationTask) => {
    const payload = JSON.parse(payloadJson);
    // Allows two records at most, so a payload has to be split until its parts hold one or two.
    if (payload.records.length > 2 || payload.records.includes("too long")) {
      throw new HttpError(413, "Payload Too Large");
    }
    sent.push(payload);
    return COMPLETED;
  };
  expect(await run(jobs, filled, execute)).toBe("completed");
  const embedded = sent.flatMap((payload) => payload.records);
  // Each record arrives exactly once, whichever way the payloads were split. Only the one that is
  // too long by itself is absent.
  expect(embedded.sort().join("")).toBe("abcefffggghhhiiijjj");
  // The deletion goes along with a single part, or it would be sent once for each.
  expect(sent.flatMap(({ deleteGuids = [] }) => deleteGuids)).toEqual(["old"]);
  expect(new Set(sent.map(({ model }) => model))).toEqual(new Set(["m"]));
  // A single record can't be split any further, so it is skipped, and nothing stays in the queue.
  expect(filled.jobDb.getTaskCounts()).toMatchObject({ skipped: 1, pending: 0 });
});

it("gives up one record that is always refused, and none of the others", async () => {
  const jobs = tempJobs();
  const records = Array.from({ length: 20 }, (_, index) => `record ${index}`);
  const filled = await jobs.createFilled([{ records }]);
  const accepted: string[] = [];
  const execute = ({ payloadJson }: AugmentationTask) => {
    const payload: { readonly records: string[] } = JSON.parse(payloadJson);
    if (payload.records.includes("record 7")) throw new NetworkError("Bad request");
    accepted.push(...payload.records);
    return COMPLETED;
  };
  let outcome = "paused";
  // The refusals on the way to the one bad record can follow each other closely enough to pause
  // the job. Each new run starts counting them from zero.
  while (outcome === "paused") outcome = await run(jobs, filled, execute);
  expect(accepted.sort()).toEqual(records.filter((record) => record !== "record 7").sort());
  // Tasks that were split are stored as failed too, but are left out of the figure, so only the
  // task of record 7 remains.
  expect(jobs.registry.getJob(filled.job.jobId)).toMatchObject({ failedTasks: 1 });
});

it.each([
  ["goes on later when it is stopped", new JobStopped(), "paused", { pending: 2, completed: 1 }],
  ["gives up the rest when it is cancelled", undefined, "cancelled", { cancelled: 2, completed: 1 }],
])("%s", async (_what, reason, outcome, counts) => {
  const jobs = tempJobs();
  const filled = await jobs.createFilled(["a", "b", "c"]);
  const execute: Execute = ({ sequence }) => {
    if (sequence === 0) return COMPLETED;
    // Without a reason of its own, the signal gets a standard one that is no JobStopped, and that
    // is what makes it a cancellation.
    filled.context.abortController.abort(reason);
    // What a service says while it is being left must not pause a job that was cancelled.
    throw new RateLimitError("slow down", 1000);
  };
  expect(await run(jobs, filled, execute)).toBe(outcome);
  expect(filled.jobDb.getTaskCounts()).toMatchObject(counts);
  // The loop only answers with the outcome here. Taking it down in the registry is up to its
  // caller.
  expect(jobs.registry.getJob(filled.job.jobId)?.status).toBe("running");
  // The task that was interrupted is the next in line again, and the try it had begun isn't held
  // against it.
  if (reason) expect(filled.jobDb.getNextPendingTasks(1)).toMatchObject([{ sequence: 1, attempts: 0 }]);
});

it("goes on when the vault is too busy to take down the progress", async () => {
  const jobs = tempJobs();
  const filled = await jobs.createFilled(["a"]);
  // Lets each write of the progress fail, from the first one at the start to the last one at the
  // end.
  vi.spyOn(jobs.registry, "updateProgress").mockRejectedValue(new Error("database is locked"));
  expect(await run(jobs, filled, () => COMPLETED)).toBe("completed");
  expect(jobs.logged.filter(({ level }) => level === "warn")).not.toEqual([]);
});
