/*
 * Runs the subsystem against real worker threads whose script obeys the order in each payload:
 * wait, block, fail, log or answer. The start helper builds a bus and a pool and records each
 * event as a line of text, from which tests read what happened and when. The shell, the container,
 * the timers and the environment are global, so they are put back after each test. Requests of the
 * window come in through a fake hub.
 */
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { WorkerPoolEventType, WorkerPoolIpcChannel } from "../../../../shared/channels/worker-pool.ts";
import type { Shell } from "../../../shell/api/shell.ts";
import { FakeRequestHub } from "../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { DIContainer } from "../container/di-container.ts";
import { ServiceTokens } from "../container/service-tokens.ts";
import { CentralEventBus } from "../event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import { providePlatformShell } from "../platform/platform-shell.ts";
import type { Order } from "./testing/obedient-worker.ts";
import type { WorkerPoolPayload } from "./worker-payload.ts";
import { WorkerPayloadFactory } from "./worker-payload-factory.ts";
import { WorkerPoolSubsystem, type WorkerPoolSubsystemOptions } from "./worker-pool-subsystem.ts";

/**
 * Names no maxThreads, so a pool configured with this alone keeps the thread count and the other
 * settings of its defaults.
 */
const SCRIPT = { workerPath: "obedient-worker.ts" };
// Workers in these tests log a lot, and the console would only bury what failed.
OTelLoggerFactory.setLogLevel("error");

const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };

let requests: FakeRequestHub;
let events: string[];
let pool: WorkerPoolSubsystem;

// The hub is provided before a test builds its subsystem, and the test keeps it to invoke requests
// as the window would.
beforeEach(() => {
  requests = new FakeRequestHub();
  providePlatformShell({ requests } as unknown as Shell);
  events = [];
});

afterEach(async () => {
  // First of all, since nobody advances faked timers any more and a timeout within the shutdown
  // below would not come.
  vi.useRealTimers();
  // Some tests have shut the pool down already, or left it with a shutdown that fails on purpose.
  // What a repeated shutdown reports must not fail the test.
  await pool.shutdown().catch(() => {});
  providePlatformShell(undefined);
  DIContainer.getInstance().reset();
  vi.unstubAllEnvs();
  vi.clearAllMocks();
});

/**
 * Gives the obedient script to each pool but embed, whose script doesn't exist, so that a test can
 * watch it fail to load. The single utility thread makes queues predictable. The options come
 * last, so poolConfigs among them would replace this whole set.
 */
async function start(options: Partial<WorkerPoolSubsystemOptions> = {}): Promise<void> {
  const bus = new CentralEventBus();
  // Events that concern no task are recorded by their type alone, as trim removes the space left
  // by the empty id.
  bus.subscribe(({ type, data }) =>
    events.push(`${type} ${(data as { taskId?: string }).taskId ?? ""}`.trim()),
  );
  pool = new WorkerPoolSubsystem(bus, {
    logger,
    workerBasePath: join(import.meta.dirname, "testing"),
    poolConfigs: {
      utility: { ...SCRIPT, maxThreads: 1 },
      graph: { ...SCRIPT, maxThreads: 4 },
      embed: { workerPath: "missing-worker.ts" },
      localEmbed: SCRIPT,
      localGemma: SCRIPT,
      localUtility: SCRIPT,
    },
    ...options,
  });
  await pool.initialize();
}

/**
 * A given id replaces the random one, which lets a test find the task among the events and cancel
 * it.
 */
function order(poolType: string, data: Order = {}, taskId?: string): WorkerPoolPayload<Order> {
  const payload = WorkerPayloadFactory.createForTest(poolType, data);
  return taskId === undefined ? payload : { ...payload, taskId };
}

/**
 * Without this binding the subsystem finds no flag cache and takes each feature as on, which the
 * tests of local models that don't call it rely on.
 */
function switchFlags(isEnabled: (flag: string) => boolean): void {
  DIContainer.getInstance().bind(ServiceTokens.FlagCache, { isEnabled } as never, { type: "singleton" });
}

describe("WorkerPoolSubsystem", () => {
  it("runs no more tasks at once than allowed, in the order of their arrival", async () => {
    await start({ globalMaxThreads: 2 });
    // The graph pool has four threads, so the global limit of 2 is what holds c back: a and b take
    // both permits, while c has its thread and waits at the semaphore. That makes waitingCount 1,
    // though totalActiveThreads counts all 3 unfinished tasks.
    const results = ["a", "b", "c"].map((id) => pool.runTask(order("graph", { waitMs: 50, answer: id }, id)));
    await vi.waitFor(() => expect(events).toContain(`${WorkerPoolEventType.TASK_STARTED} b`));
    expect(pool.getGlobalStats()).toMatchObject({
      availablePermits: 0,
      waitingCount: 1,
      totalActiveThreads: 3,
    });
    expect(events).not.toContain(`${WorkerPoolEventType.TASK_STARTED} c`);

    const answers = await Promise.all(results);
    expect(answers.map(({ result }) => result)).toEqual(["a", "b", "c"]);
    expect(pool.getGlobalStats()).toMatchObject({
      availablePermits: 2,
      waitingCount: 0,
      totalActiveThreads: 0,
    });
    expect(pool.getPoolStats("graph")).toMatchObject({ completedTasks: 3, failedTasks: 0, activeThreads: 0 });
  });

  it("lets a queue before a busy pool hold up no other pool", async () => {
    await start({ globalMaxThreads: 2 });
    // The only utility thread goes to a, while b and c wait for it without a permit. One of the
    // two permits stays free for graph, and the stats show 3 unfinished tasks, 2 of them queued.
    const busy = ["a", "b", "c"].map((id) => pool.runTask(order("utility", { blockMs: 60_000 }, id)));
    await expect(pool.runTask(order("graph", { answer: 1 }))).resolves.toMatchObject({ result: 1 });
    expect(pool.getPoolStats("utility")).toMatchObject({ activeThreads: 3, queuedTasks: 2 });
    // Blocked for a minute each, the tasks would outlast the test. Cancelled ones resolve with a
    // failed result, so Promise.all doesn't reject.
    for (const id of ["a", "b", "c"]) await pool.cancelTask(id);
    await Promise.all(busy);
  });

  it("reports a failure as a result, that of a script which can't be loaded too", async () => {
    await start();
    await expect(pool.runTask(order("graph", { fail: "No such block" }))).resolves.toMatchObject({
      success: false,
      error: {
        code: "TASK_FAILED",
        message: "No such block",
        stack: expect.stringContaining("obedient-worker"),
      },
    });
    // The pool was created although its script is missing; the fault shows with the first task, as
    // a result. An unknown pool type rejects instead, because no pool could take the task.
    await expect(pool.runTask(order("embed"))).resolves.toMatchObject({
      error: { code: "TASK_FAILED", message: expect.stringContaining("missing-worker.ts") },
    });
    await expect(pool.runTask(order("none"))).rejects.toThrow("Pool not found: none");
  });

  it("cancels a task that runs and one that waits", async () => {
    await start();
    const running = pool.runTask(order("utility", { blockMs: 60_000 }, "running"));
    const waiting = pool.runTask(order("utility", { log: "must not run" }, "waiting"));
    // Watches for the log line that the waiting task would write if it ever reached the worker.
    const written = vi.spyOn(OTelLoggerFactory.getLogger("kestrune.worker.obedient"), "info");
    await vi.waitFor(() => expect(events).toContain(`${WorkerPoolEventType.TASK_STARTED} running`));
    // Cancelled while the other task still blocks the only thread, so it is certain to be waiting
    // still.
    await expect(pool.cancelTask("waiting")).resolves.toBe(true);
    await expect(pool.cancelTask("running")).resolves.toBe(true);
    await expect(pool.cancelTask("unknown")).resolves.toBe(false);
    const cancelled = { success: false, error: { code: "TASK_CANCELLED" } };
    await expect(running).resolves.toMatchObject(cancelled);
    await expect(waiting).resolves.toMatchObject(cancelled);
    expect(written).not.toHaveBeenCalled();
    // The blocked task could be stopped only by ending its thread, so this answer shows that the
    // pool has a thread again.
    await expect(pool.runTask(order("utility", { answer: "next" }))).resolves.toMatchObject({
      result: "next",
    });
  });

  it.each([
    ["succeeds", {}],
    ["fails", { fail: "broken" }],
    ["is killed", { blockMs: 60_000 }],
  ])("keeps what a task logged that %s", async (_end, fate) => {
    await start();
    const written = vi.spyOn(OTelLoggerFactory.getLogger("kestrune.worker.obedient"), "info");
    const task = pool.runTask(order("utility", { log: "Working", ...fate }, "t1"));
    // The limit of 4 seconds is far below the minute that the last case blocks, so its line has to
    // arrive while the task is still running, not with a result.
    await vi.waitFor(() => expect(written).toHaveBeenCalled(), 4000);
    await pool.cancelTask("t1");
    await task;
    // A record can reach the log as a message during the task or along with its result. Exactly
    // once rules out that it is lost or written twice.
    expect(written).toHaveBeenCalledExactlyOnceWith(
      "Working",
      expect.objectContaining({ taskId: "t1", poolType: "utility", processType: "worker", detail: 1 }),
    );
  });

  describe("with local models", () => {
    it("starts their pools with the first task, and only while their feature is on", async () => {
      await start();
      switchFlags((flag) => flag === "local-embedding-enabled");
      const both = [pool.runTask(order("localEmbed")), pool.runTask(order("localEmbed"))];
      await Promise.all(both);
      // Three pools, utility, embed and graph, come from the initialization. The fourth is
      // localEmbed, created once although two tasks asked for it at the same time.
      expect(events.filter((event) => event === WorkerPoolEventType.POOL_CREATED)).toHaveLength(4);
      await expect(pool.runTask(order("localGemma"))).rejects.toThrow(
        "localGemma pool dispatch rejected: local-gemma-enabled flag is off",
      );
      // The path in the environment forces the pool on, while the flag itself still reads as off.
      vi.stubEnv("LOCAL_GEMMA_MODEL_PATH", "/models/gemma.gguf");
      await expect(pool.runTask(order("localGemma"))).resolves.toMatchObject({ success: true });
    });

    it("leaves it to the worker to stop, and its thread alive", async () => {
      await start();
      const cancellation = new AbortController();
      // The abort reaches this worker as a signal that it may answer, so the task still returns
      // what it has and counts as a success.
      const task = pool.runTask(order("localUtility", { waitForCancellation: true, answer: "partial" }), {
        abortSignal: cancellation.signal,
      });
      setTimeout(() => cancellation.abort(), 50);
      await expect(task).resolves.toMatchObject({ success: true, result: "partial" });
    });

    it("has them released before their threads end", async () => {
      await start();
      const clear = vi.fn();
      const store = { clear, getSnapshot: vi.fn() };
      DIContainer.getInstance().bind(ServiceTokens.LocalLlamaStatusStore, store, { type: "singleton" });
      await pool.runTask(order("localEmbed"));
      await pool.shutdown();
      expect(clear).toHaveBeenCalledOnce();
      expect(logger.warn).not.toHaveBeenCalled();
      // Last but one, because the shutdown of the base class follows and leaves one more event.
      expect(events.at(-2)).toBe(WorkerPoolEventType.SERVICE_SHUTDOWN);
      await expect(pool.runTask(order("graph", {}, "late"))).rejects.toThrow(
        "Worker pool is shutting down; refusing new task late",
      );
    });

    it("never cuts them off, however long they take", async () => {
      await start();
      const slow = pool.runTask(order("localGemma", { blockMs: 3000 }, "slow"));
      // Faked on the main thread alone: the worker goes on blocking for 3 real seconds while 20
      // seconds of waiting pass here at once. They cover the 8 seconds granted to the tasks and
      // the wait for the pool after that.
      vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
      const shutdown = expect(pool.shutdown()).rejects.toThrow(
        "active worker tasks: slow; Pool localGemma did not close in time",
      );
      await vi.advanceTimersByTimeAsync(20_000);
      await shutdown;
      await expect(slow).resolves.toMatchObject({ success: true });
    });
  });

  it("says at shutdown which task would not stop, and ends its thread all the same", async () => {
    await start();
    // A graph task would normally be stopped with its thread. In cooperative mode it is merely
    // asked, and a blocked worker can't listen, so the time for settling runs out.
    const stubborn = pool.runTask(order("graph", { blockMs: 60_000 }, "stubborn"), {
      cancellationMode: "cooperative",
    });
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const shutdown = expect(pool.shutdown()).rejects.toThrow(
      "Failed to shut down worker pools: Timed out waiting for active worker tasks: stubborn",
    );
    await vi.advanceTimersByTimeAsync(20_000);
    await shutdown;
    // The pool is closed even after the timeout, which ends the thread and with it the task.
    await expect(stubborn).resolves.toMatchObject({ success: false });
    // A shutdown with failures throws before it gets to this event.
    expect(events).not.toContain(WorkerPoolEventType.SERVICE_SHUTDOWN);
  });

  it("answers the window, with a failed task as a successful answer", async () => {
    await start();
    // The outer success says that the request was answered, the inner one how the task ended. An
    // unknown pool makes runTask reject, which turns the outer one false.
    const failed = await requests.invoke(WorkerPoolIpcChannel.RUN_TASK, order("graph", { fail: "broken" }));
    expect(failed).toMatchObject({ success: true, data: { success: false, error: { message: "broken" } } });
    const refused = await requests.invoke(WorkerPoolIpcChannel.RUN_TASK, order("none"));
    expect(refused).toMatchObject({ success: false });
    const stats = await requests.invoke(WorkerPoolIpcChannel.GET_ALL_STATS, {});
    expect(stats).toMatchObject({
      data: {
        pools: expect.arrayContaining([expect.objectContaining({ poolType: "graph", failedTasks: 1 })]),
      },
    });
  });
});
