import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { AgentEventType } from "../../../../../../shared/agent/agent-event-type.ts";
import { ERROR_NOTIFICATION_EVENT } from "../../../../../../shared/agent/error-notification.ts";
import { createBusEvent } from "../../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../../core/event-bus/central-event-bus.ts";
import { ErrorNotificationManager } from "../../errors/error-notification-manager.ts";
import type { NewAgentJob } from "../../jobs/agent-job.ts";
import { SQLiteJobStore } from "../../jobs/sqlite-job-store.ts";
import { LiveAnswers } from "../live-answers.ts";
import { ThreadSettlements } from "../thread-settlements.ts";
import { JobEvents } from "./job-events.ts";
import { JobManager } from "./job-manager.ts";
import { type JobExecutor, JobRunner, type JobRunnerParts } from "./job-runner.ts";

const CHAT: NewAgentJob = { type: "chat", source: "user", input: { threadId: "thread-1", agentId: "ada" } };
const WORKFLOW: NewAgentJob = { type: "workflow", source: "user", input: { workflowId: "tidy" } };

let store: SQLiteJobStore;

beforeEach(async () => {
  const opened = new SQLiteJobStore(":memory:");
  await opened.initialize();
  onTestFinished(() => opened.close());
  store = opened;
});

/** One run of the application over the same store. */
async function start(
  execute: JobExecutor,
  answered: readonly string[] = [],
  details: Partial<JobRunnerParts> = {},
) {
  const eventBus = new CentralEventBus();
  const events: [type: string, executionId: unknown][] = [];
  eventBus.subscribe(({ type, data }) => {
    const { executionId, job } = data as { executionId?: string; job?: { id: string } };
    events.push([type, executionId ?? job?.id]);
  });
  const publisher = {
    publish: (type: string, data: unknown) =>
      eventBus.publish(createBusEvent({ type, category: "SYSTEM", severity: "info", data })),
  };
  const settlements = new ThreadSettlements();
  const manager = new JobManager(store, new ErrorNotificationManager({ eventBus }));
  const answers = new LiveAnswers(eventBus);
  const runner = new JobRunner({
    store,
    settlements,
    answers,
    publisher,
    executors: { chat: execute, workflow: execute },
    keepQuestion: async () => {},
    explainInterruption: async () => {},
    turnKeeper: { hasAnswer: async (executionId) => answered.includes(executionId) },
    ...details,
  });
  const toolRateLimitPolicy = { clearExecution: vi.fn() };
  new JobEvents({ jobManager: manager, publisher, settlements, answers, toolRateLimitPolicy });
  manager.on("execute", (execution) => void runner.execute(execution));
  await manager.initialize();
  manager.start();
  onTestFinished(() => manager.stop());
  const statusOf = async (id: string) => (await store.getJob(id))?.status;
  const ends = async (id: string, status: string) => {
    await vi.waitFor(async () => expect(await statusOf(id)).toBe(status));
    await vi.waitFor(() => expect(manager.getActiveCount()).toBe(0));
  };
  const typesOf = (id: string) =>
    events.filter(([, executionId]) => executionId === id).map(([type]) => type);
  return { manager, runner, settlements, eventBus, statusOf, ends, typesOf };
}

it("carries out one job after the other, and tells of what no run tells itself", async () => {
  const running: string[] = [];
  let most = 0;
  const { manager, settlements, eventBus, ends, typesOf } = await start(async ({ id, type }) => {
    running.push(id);
    most = Math.max(most, running.length);
    if (type === "chat") {
      const end = { type: AgentEventType.EXECUTION_COMPLETED, category: "SYSTEM", severity: "info" };
      eventBus.publish(createBusEvent({ ...end, executionId: id, data: { executionId: id } }));
    }
    await new Promise(setImmediate);
    running.splice(running.indexOf(id), 1);
  });
  await manager.submit({ ...CHAT, id: "chat" });
  await manager.submit({ ...WORKFLOW, id: "workflow" });
  await settlements.waitForThreadChatSettlement("thread-1");
  await ends("chat", "completed");
  await ends("workflow", "completed");
  expect(most).toBe(1);
  expect(typesOf("chat")).toEqual([AgentEventType.EXECUTION_QUEUED, AgentEventType.EXECUTION_COMPLETED]);
  expect(typesOf("workflow")).toEqual([
    AgentEventType.EXECUTION_QUEUED,
    AgentEventType.EXECUTION_STARTED,
    AgentEventType.EXECUTION_COMPLETED,
  ]);
});

it("keeps no file of a message once the chat has ended", async () => {
  const upload = { data: "QUJD", fileName: "a.txt", mimeType: "text/plain" };
  const attachmentRefs = [
    { type: "file", pendingUpload: upload },
    { type: "image", source: { type: "upload", upload } },
    { type: "block", blockId: 7 },
  ];
  const seen = vi.fn();
  const { manager, ends } = await start(async ({ input }) => seen(input.attachmentRefs));
  await manager.submit({ ...CHAT, id: "chat", input: { threadId: "thread-1", attachmentRefs } });
  await ends("chat", "completed");
  expect(seen).toHaveBeenCalledWith(attachmentRefs);
  const emptied = { ...upload, data: "" };
  expect((await store.getJob("chat"))?.input.attachmentRefs).toEqual([
    { type: "file", pendingUpload: emptied },
    { type: "image", source: { type: "upload", upload: emptied } },
    { type: "block", blockId: 7 },
  ]);
});

describe("a job that fails", () => {
  it.each([
    ["as often as it may", {}, 3, 4],
    ["only once where another attempt can't help", { retryable: false }, 3, 1],
    ["only once where it was fatal", { isFatal: true }, 3, 1],
  ])("is tried %s, and tells the user once", async (_case, details, maxRetries, attempts) => {
    const execute = vi.fn(async () => {
      throw Object.assign(new Error("The model is gone"), details);
    });
    const { manager, eventBus, ends, typesOf } = await start(execute);
    const hopes: unknown[] = [];
    eventBus.subscribe(AgentEventType.STREAM_ERROR, ({ data }) => {
      hopes.push((data as { willRetry: boolean }).willRetry);
    });
    await manager.submit({ ...CHAT, id: "chat", maxRetries });
    await ends("chat", "failed");
    expect(execute).toHaveBeenCalledTimes(attempts);
    const types = typesOf("chat");
    expect(hopes).toEqual([...Array(attempts - 1).fill(true), false]);
    expect(types.filter((type) => type === ERROR_NOTIFICATION_EVENT)).toHaveLength(1);
    // By it the conversation shows the failure for good.
    expect((await store.getJob("chat"))?.error).toMatchObject({
      message: "The model is gone",
      notification: { type: "actionable", executionId: "chat" },
    });
  });

  it("is not tried again once it has changed something", async () => {
    const execute = vi.fn<JobExecutor>(async ({ id }) => {
      await started.runner.noteChange(id, "Tidy up");
      throw new Error("The network is gone");
    });
    const started = await start(execute);
    await started.manager.submit({ ...CHAT, id: "chat" });
    await started.ends("chat", "failed");
    expect(execute).toHaveBeenCalledOnce();
  });

  it("does not hold up the others, whatever has failed", async () => {
    const { manager, ends, statusOf } = await start(async () => {});
    const fails = vi.fn((job: { id: string }) => {
      if (job.id === "first") throw new Error("Nobody listens");
    });
    manager.on("job:started", fails);
    await manager.submit({ ...CHAT, id: "first", maxRetries: 0 });
    await ends("first", "failed");
    vi.spyOn(store, "moveJob").mockRejectedValueOnce(new Error("The disk is full"));
    await manager.submit({ ...CHAT, id: "second", maxRetries: 0 });
    await manager.submit({ ...CHAT, id: "third" });
    await ends("third", "completed");
    expect(await statusOf("second")).toBe("failed");
    await manager.submit({ type: "report", source: "user", input: {}, id: "odd", maxRetries: 0 } as never);
    await ends("odd", "failed");
    const message = '[AgentEngine] Unknown job type: "report"';
    expect((await store.getJob("odd"))?.error).toMatchObject({ message });
  });
});

it.each([
  ["cancelled", "returns"],
  ["cancelled", "throws"],
  ["paused", "returns"],
  ["paused", "throws"],
] as const)("a job that was %s while it ran stays so when its run %s", async (status, end) => {
  const execute = vi.fn<JobExecutor>(async (_job, signal) => {
    await new Promise((resolve) => signal.addEventListener("abort", resolve));
    if (end === "throws") signal.throwIfAborted();
  });
  const { manager, ends, typesOf } = await start(execute);
  await manager.submit({ ...CHAT, id: "chat" });
  await vi.waitFor(() => expect(execute).toHaveBeenCalled());
  expect(await (status === "paused" ? manager.pause("chat") : manager.cancel("chat"))).toBe(true);
  await ends("chat", status);
  expect(typesOf("chat")).not.toContain(AgentEventType.STREAM_ERROR);
  expect(await manager.resume("chat", { accepted: true })).toBe(status === "paused");
  if (status === "cancelled") return;
  await vi.waitFor(() => expect(execute).toHaveBeenCalledTimes(2));
  expect(execute.mock.calls[1]?.[0].metadata).toMatchObject({ resumeData: { accepted: true } });
  await manager.cancel("chat");
  await ends("chat", "cancelled");
});

it("lets others go first while a job can't begin", async () => {
  const { promise: removal, resolve } = Promise.withResolvers<void>();
  let isHeldUp = true;
  const findObstacle = async ({ id }: { id: string }) =>
    id === "locked" && isHeldUp ? { removal } : undefined;
  const { manager, ends } = await start(async () => {}, [], { findObstacle });
  await manager.submit({ ...CHAT, id: "locked" });
  await manager.submit({ ...CHAT, id: "free" });
  await ends("free", "completed");
  await ends("locked", "paused");
  isHeldUp = false;
  resolve();
  await ends("locked", "completed");
});

it("lets two call their models at no time, not even when one has its answer while the next job is taken", async () => {
  const { promise: answer, resolve: decide } = Promise.withResolvers<void>();
  const calling: string[] = [];
  const { manager, ends } = await start(async ({ id }, _signal, floor) => {
    if (id === "asking") {
      floor.yield();
      await answer;
      floor.claim();
      await floor.whenHeld();
    }
    calling.push(id);
    await new Promise((resolve) => setTimeout(resolve, 20));
    calling.push(`end of ${id}`);
  });
  await manager.submit({ ...CHAT, id: "asking" });
  await vi.waitFor(() => expect(manager.getPlace("asking")).toBe("yielded"));
  const poll = store.pollNextJob.bind(store);
  vi.spyOn(store, "pollNextJob").mockImplementation(async (busy) => {
    const job = await poll(busy);
    if (job) decide();
    await new Promise(setImmediate);
    return job;
  });
  await manager.submit({ ...CHAT, id: "same conversation" });
  await manager.submit({ ...CHAT, id: "next", input: { threadId: "thread-2" } });
  await ends("same conversation", "completed");
  expect(calling).toEqual(["next", "asking", "same conversation"].flatMap((id) => [id, `end of ${id}`]));
});

it("lets nobody wait for a job whose end can't be recorded", async () => {
  const { manager, settlements } = await start(async () => {
    vi.spyOn(store, "moveJob").mockRejectedValue(new Error("The disk is full"));
  });
  onTestFinished(() => void vi.restoreAllMocks());
  await manager.submit({ ...CHAT, id: "chat" });
  await settlements.waitForThreadChatSettlement("thread-1");
  expect(manager.getActiveCount()).toBe(0);
});

it("cancels what still waits, and nothing that has ended", async () => {
  const { manager, ends, typesOf } = await start(async () => {});
  manager.stop();
  await store.createJob({ ...CHAT, id: "waiting" });
  expect(await manager.cancel("waiting")).toBe(true);
  expect(typesOf("waiting")).toEqual([AgentEventType.EXECUTION_CANCELLED]);
  await manager.submit({ ...CHAT, id: "done" });
  await ends("done", "completed");
  expect([await manager.cancel("done"), await manager.pause("done")]).toEqual([false, false]);
  expect(await manager.cancel("unknown")).toBe(false);
});

describe("a job that the end of the application has interrupted", () => {
  const interrupt = async (times: number, isChanging = false) => {
    await store.createJob({ ...CHAT, id: "chat" });
    for (let time = 0; time < times; time += 1) {
      await store.pollNextJob();
      if (isChanging) await store.noteChange("chat", "Tidy up");
      if (time < times - 1) await store.recoverOrphanedJobs();
    }
  };

  it.each([
    ["goes on", 1, false, [], "completed", 1],
    ["fails when it is found so for the third time", 3, false, [], "failed", 0],
    ["is not repeated where it has changed something", 1, true, [], "completed", 0],
    ["ends well where its answer is there", 3, true, ["chat"], "completed", 1],
  ])("%s", async (_case, times, isChanging, answered, status, runs) => {
    await interrupt(times, isChanging);
    const execute = vi.fn(async () => {});
    const keepQuestion = vi.fn(async () => {});
    const { ends } = await start(execute, answered, { keepQuestion });
    await ends("chat", status);
    expect(keepQuestion).toHaveBeenCalledTimes(status === "failed" ? 1 : 0);
    expect(execute).toHaveBeenCalledTimes(runs);
  });
});
