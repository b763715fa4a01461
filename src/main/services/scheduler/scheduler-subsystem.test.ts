import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { SchedulerEventType, SchedulerIpcChannel } from "../../../../shared/channels/scheduler.ts";
import type { ExecutionContext } from "../../database/context/execution-context.ts";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { addRow } from "../../database/testing/add-row.ts";
import { tempActorsDatabase } from "../../database/testing/temp-actors-database.ts";
import { appContext, userContext } from "../../database/testing/test-contexts.ts";
import type { ActionDefinition, ActionInvocationContext } from "../action-registry/action-definition.ts";
import { testInvocation } from "../action-registry/testing/test-invocation.ts";
import type { DatastoreKey } from "../datastore/datastore-queries.ts";
import { bindServices } from "../testing/bind-services.ts";
import { startSubsystem } from "../testing/start-subsystem.ts";
import type { ScheduledTaskConfig } from "./scheduled-task-config.ts";
import { TaskListResponseSchema, TaskResponseSchema } from "./scheduler-channel-config.ts";
import { SchedulerSubsystem } from "./scheduler-subsystem.ts";

const HOUR_MS = 60 * 60_000;
const NIGHTLY: Readonly<ScheduledTaskConfig> = {
  id: "nightly",
  name: "Nightly import",
  cronExpression: "0 3 * * *",
  timezone: "UTC",
  enabled: true,
  actionId: "import.scheduledUpdate",
  actionInput: { datasource: 7 },
  taskKind: "import",
};

let database: DatabaseAPI;
let ask: (channel: string, request: object) => Promise<unknown>;
let scheduler: SchedulerSubsystem;
let events: readonly [type: string, data: object][];
let actions: Map<string, ActionDefinition>;
const invoke = vi.fn<(...args: unknown[]) => Promise<object>>();

beforeEach(async () => {
  database = await tempActorsDatabase();
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 15), toFake: ["setTimeout", "clearTimeout", "Date"] });
  invoke.mockReset().mockResolvedValue({ success: true, data: {} });
  actions = new Map();
  bindServices({
    DatabaseInfra: database.infra,
    ContextInfra: {
      appContext: appContext(),
      contextService: { getActiveUserContext: async () => userContext("vault-1a", "vault-2b") },
    },
    ActionRegistry: {
      register: (action: ActionDefinition) => actions.set(action.id, action),
      get: (id: string) => actions.get(id),
      discover: () => [],
      deregisterDomain: () => actions.size,
      invoke,
    },
  });
  scheduler = await startScheduler();
});

afterEach(() => vi.useRealTimers());

async function startScheduler(whenVaultsReady?: () => Promise<void>): Promise<SchedulerSubsystem> {
  const started = await startSubsystem((eventBus) => new SchedulerSubsystem(eventBus, whenVaultsReady));
  ask = started.ask;
  events = started.events;
  return started.subsystem;
}

/** An action that goes on until it is told to end. */
function startLongAction(): () => void {
  const { promise, resolve } = Promise.withResolvers<object>();
  invoke.mockReturnValueOnce(promise);
  return () => resolve({ success: true, data: {} });
}

describe("SchedulerSubsystem", () => {
  it("forgets what its upkeep left long ago once some is done again", async () => {
    const { taskKind: _, ...task } = { ...NIGHTLY, id: "compaction" };
    await scheduler.registerMaintenanceTask(task);
    for (const daysAgo of [50, 40]) {
      const executed_at = Date.now() - daysAgo * 24 * HOUR_MS;
      const run = { id: daysAgo, scheduled_task_id: "compaction", executed_at, success: 1 };
      addRow(database.get("actors.db"), "scheduled_task_executions", run);
    }
    await vi.advanceTimersByTimeAsync(3 * HOUR_MS);
    await vi.waitFor(async () => expect(await scheduler.getTaskHistory("compaction")).toHaveLength(1));
  });

  it("does a task's work when it is due, and keeps its history", async () => {
    await scheduler.registerTask({ ...NIGHTLY });
    await vi.advanceTimersByTimeAsync(3 * HOUR_MS - 1);
    expect(invoke).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(24 * HOUR_MS);
    expect(invoke).toHaveBeenCalledExactlyOnceWith(
      "import.scheduledUpdate",
      { datasource: 7, _triggeredBy: "cron", _taskId: "nightly" },
      expect.objectContaining({ id: "app" }),
      { surface: "internal", invocationContextHint: "scheduled-task" },
    );
    expect(scheduler.getTask("nightly")?.actionInput).toEqual({ datasource: 7 });
    await expect(scheduler.getTaskHistory("nightly")).resolves.toEqual([
      { taskId: "nightly", success: true, executedAt: new Date(Date.UTC(2026, 0, 15, 3)), durationMs: 0 },
    ]);
  });

  it("puts off due work, once, until the vaults are ready", async () => {
    await scheduler.shutdown();
    const vaults = Promise.withResolvers<void>();
    scheduler = await startScheduler(() => vaults.promise);
    await scheduler.registerTask({ ...NIGHTLY, cronExpression: "0 * * * *" });
    await vi.advanceTimersByTimeAsync(3 * HOUR_MS);
    expect(invoke).not.toHaveBeenCalled();
    vaults.resolve();
    await vi.waitFor(() => expect(invoke).toHaveBeenCalledOnce());
  });

  it.each([
    ["Asia/Tokyo", "2026-01-15T18:00:00.000Z"],
    ["America/New_York", "2026-01-15T08:00:00.000Z"],
  ])("means a task's times in its zone, %s", async (timezone, due) => {
    await scheduler.registerTask({ ...NIGHTLY, timezone: "UTC" });
    await expect(scheduler.updateSchedule("nightly", { timezone })).resolves.toEqual(new Date(due));
    await vi.advanceTimersByTimeAsync(Date.parse(due) - Date.now() - 1);
    expect(invoke).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    expect(invoke).toHaveBeenCalledOnce();
  });

  it("finds back to its schedule after a sleep or when the clock is set", async () => {
    await scheduler.registerTask({ ...NIGHTLY, cronExpression: "0 * * * *" });
    vi.setSystemTime(Date.UTC(2026, 0, 15, 5, 30));
    await vi.advanceTimersByTimeAsync(60_000);
    expect(invoke).toHaveBeenCalledTimes(1);
    vi.setSystemTime(Date.UTC(2026, 0, 15, 2, 59));
    await vi.advanceTimersByTimeAsync(2 * 60_000);
    expect(invoke).toHaveBeenCalledTimes(2);
  });

  it.each([
    [{ cronExpression: "61 * * * *" }, /^Invalid schedule "61 \* \* \* \*" in time zone "UTC": .*minute: 61/],
    [{ cronExpression: "2030-01-01T00:00:00" }, "It is not a cron expression"],
    [{ timezone: "Mars/Olympus" }, "Mars/Olympus"],
  ])("says why it refuses %o, and changes nothing", async (fault, reason) => {
    await scheduler.registerTask({ ...NIGHTLY });
    await expect(scheduler.registerTask({ ...NIGHTLY, ...fault })).rejects.toThrow(reason);
    await expect(scheduler.updateSchedule("nightly", fault)).rejects.toThrow(reason);
    await scheduler.registerTask({ ...NIGHTLY, ...fault, id: "other", enabled: false });
    await expect(scheduler.enableTask("other")).rejects.toThrow(reason);
    expect(scheduler.getTask("other")).toMatchObject({ enabled: false });

    await vi.advanceTimersByTimeAsync(3 * HOUR_MS);
    expect(invoke).toHaveBeenCalledOnce();
    await scheduler.shutdown();
    scheduler = await startScheduler();
    expect(scheduler.getTask("nightly")).toEqual(NIGHTLY);
  });

  it("pauses a disabled task, which takes up its latest schedule when it is enabled", async () => {
    await scheduler.registerTask({ ...NIGHTLY });
    await scheduler.disableTask("nightly");
    await expect(
      scheduler.updateSchedule("nightly", { cronExpression: "0 5 * * *" }),
    ).resolves.toBeUndefined();
    await vi.advanceTimersByTimeAsync(4 * HOUR_MS);
    await scheduler.enableTask("nightly");
    await vi.advanceTimersByTimeAsync(HOUR_MS - 1);
    expect(invoke).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    expect(invoke).toHaveBeenCalledOnce();
  });

  it("remembers tasks over a restart, but runs them only when they are registered or enabled again", async () => {
    await scheduler.registerTask({ ...NIGHTLY });
    await scheduler.shutdown();
    scheduler = await startScheduler();
    expect(scheduler.getAllTasks()).toEqual([NIGHTLY]);
    await vi.advanceTimersByTimeAsync(24 * HOUR_MS);
    expect(invoke).not.toHaveBeenCalled();
    await scheduler.enableTask("nightly");
    await vi.advanceTimersByTimeAsync(24 * HOUR_MS);
    expect(invoke).toHaveBeenCalledOnce();
  });

  it("remembers a run that the application's end has cut off", async () => {
    await scheduler.registerTask({ ...NIGHTLY });
    const { promise, resolve: end } = Promise.withResolvers<object>();
    invoke.mockReturnValueOnce(promise);
    const run = scheduler.triggerTaskNow("nightly");
    await vi.advanceTimersByTimeAsync(HOUR_MS);
    await expect(scheduler.getTaskHistory("nightly")).resolves.toEqual([]);
    scheduler.expectEnd();
    end({ success: true, data: { success: false, error: "The application is closing" } });
    await run;
    expect(events.map(([type]) => type)).not.toContain(SchedulerEventType.TASK_FAILED);
    await scheduler.shutdown();
    scheduler = await startScheduler();
    await expect(scheduler.getTaskHistory("nightly")).resolves.toMatchObject([
      { success: false, error: "interrupted" },
    ]);
  });

  it("keeps what was changed of a task when its subsystem declares it again", async () => {
    await scheduler.declareTask({ ...NIGHTLY });
    await scheduler.updateSchedule("nightly", { cronExpression: "0 5 * * *", name: "At dawn" });
    await scheduler.disableTask("nightly");
    await scheduler.shutdown();
    scheduler = await startScheduler();
    const actionInput = { datasource: 8 };
    await scheduler.declareTask({ ...NIGHTLY, actionInput });
    expect(scheduler.getAllTasks()).toEqual([
      { ...NIGHTLY, actionInput, cronExpression: "0 5 * * *", name: "At dawn", enabled: false },
    ]);
  });

  it("lets a task work in the vault that it names", async () => {
    const path = database.infra.connectionManager.getDatabasePath("vault-2b.db");
    mkdirSync(dirname(path));
    writeFileSync(path, "");
    actions.set("notes.tidy", { id: "notes.tidy", vaultScoped: true } as ActionDefinition);
    const actionInput = { vaultId: "vault-2b" };
    await scheduler.registerTask({ ...NIGHTLY, actionId: "notes.tidy", actionInput });
    await scheduler.triggerTaskNow("nightly");
    const context = invoke.mock.lastCall?.[2] as ExecutionContext;
    expect(context).toMatchObject({ type: "app", activeVault: { id: "vault-2b" } });
  });

  it.each([
    [{ success: false, error: { message: "No permission" } }, "No permission"],
    [{ success: false }, "Action import.scheduledUpdate failed"],
    [{ success: true, data: { success: false, error: "Disk full" } }, "Disk full"],
    [{ success: true, data: { success: false } }, "Action import.scheduledUpdate reported failure"],
  ] satisfies [object, string][])("records the failure of %o", async (result, error) => {
    await scheduler.registerTask({ ...NIGHTLY });
    invoke.mockResolvedValue(result);
    await expect(scheduler.triggerTaskNow("nightly")).resolves.toEqual(expect.any(String));
    await expect(scheduler.getTaskHistory("nightly")).resolves.toMatchObject([
      { success: false, error, errorDetails: { stack: expect.stringContaining(error) } },
    ]);
    expect(events.at(-1)?.[0]).toBe(SchedulerEventType.TASK_FAILED);
  });

  it("puts maintenance off while an import runs or somebody is busy, but never what a person asks for", async () => {
    await scheduler.registerTask({ ...NIGHTLY, enabled: false });
    await scheduler.registerMaintenanceTask({
      ...NIGHTLY,
      id: "tidy",
      actionId: "tidy.up",
      cronExpression: "* * * * *",
    });
    const endImport = startLongAction();
    const run = scheduler.triggerTaskNow("nightly");
    await vi.advanceTimersByTimeAsync(5 * 60_000);
    await expect(scheduler.triggerScheduledRun("tidy")).resolves.toBe("");
    expect(invoke).toHaveBeenCalledOnce();
    endImport();
    await run;

    const removeCheck = scheduler.registerMaintenanceBusyCheck(() => {
      throw new Error("Can't tell");
    });
    expect(scheduler.isMaintenanceIdle()).toBe(false);
    await scheduler.triggerTaskNow("tidy");
    expect(invoke).toHaveBeenCalledTimes(2);
    removeCheck();
    await vi.advanceTimersByTimeAsync(60_000);
    expect(invoke).toHaveBeenCalledTimes(3);
  });

  it("removes a running task when its run has ended", async () => {
    await scheduler.registerTask({ ...NIGHTLY });
    const end = startLongAction();
    const run = scheduler.triggerTaskNow("nightly");
    await scheduler.unregisterTask("nightly");
    expect(scheduler.getTask("nightly")).toMatchObject({ enabled: false });
    expect(events.map(([type]) => type)).not.toContain(SchedulerEventType.TASK_UNREGISTERED);
    end();
    await run;
    expect(scheduler.getAllTasks()).toEqual([]);
    expect(events.at(-1)?.[0]).toBe(SchedulerEventType.TASK_UNREGISTERED);
    await expect(scheduler.updateActionInput("nightly", {})).rejects.toThrow(
      "Task nightly not found in database",
    );
  });

  it("starts no run of a blocked task, and no second one while the schedule's own goes on", async () => {
    await scheduler.registerTask({ ...NIGHTLY, cronExpression: "* * * * *" });
    scheduler.blockTaskExecution("nightly");
    await vi.advanceTimersByTimeAsync(60_000);
    const refusal = "Task nightly is unavailable during deletion cleanup";
    await expect(scheduler.triggerScheduledRun("nightly")).rejects.toThrow(refusal);
    expect(invoke).not.toHaveBeenCalled();

    scheduler.unblockTaskExecution("nightly");
    const end = startLongAction();
    await vi.advanceTimersByTimeAsync(5 * 60_000);
    expect(invoke).toHaveBeenCalledOnce();
    end();
    await vi.advanceTimersByTimeAsync(60_000);
    expect(invoke).toHaveBeenCalledTimes(2);
  });

  it("answers the window and offers its actions", async () => {
    await scheduler.registerTask({ ...NIGHTLY });
    const update = { taskId: "nightly", cronExpression: "0 4 * * *" };
    expect(await ask(SchedulerIpcChannel.UPDATE_SCHEDULE, update)).toMatchObject({
      success: true,
      nextRunTime: "2026-01-15T04:00:00.000Z",
    });
    await expect(ask(SchedulerIpcChannel.ENABLE_TASK, { taskId: "none" })).rejects.toThrow();
    const invocation = testInvocation(appContext());
    const list = actions.get("scheduler.listTasks")!;
    await expect(list.execute({ taskKind: "export" }, invocation)).resolves.toEqual({ tasks: [] });
    await expect(list.execute({}, invocation)).resolves.toMatchObject({ tasks: [{ id: "nightly" }] });
    const trigger = actions.get("scheduler.triggerNow")!;
    await expect(trigger.execute({ taskId: "nightly" }, invocation)).resolves.toMatchObject({
      success: true,
    });
  });

  it("tells models how a run has ended, which people see beside the task", async () => {
    await scheduler.registerTask({ ...NIGHTLY, actionInput: {} });
    const ctx = userContext("vault-1a");
    const run = (details: Partial<ActionInvocationContext>) =>
      actions.get("scheduler.triggerNow")!.execute({ taskId: "nightly" }, testInvocation(ctx, details));
    const error = "The folder is not there";
    invoke.mockResolvedValue({ success: true, data: { success: false, error } });
    expect(await run({ surface: "in-app" })).toEqual({ success: true, executionId: expect.any(String) });
    const told = await run({ surface: "mcp" });
    expect(told).toEqual({ success: false, message: error });
    const lastRun = { at: "2026-01-15T00:00:00.000Z", success: false, error };
    const list = actions.get("scheduler.listTasks")!.execute({}, testInvocation(ctx));
    await expect(list).resolves.toMatchObject({ tasks: [{ id: "nightly", lastRun }] });

    const shortfall = "1 file is missing.";
    invoke.mockResolvedValue({ success: true, data: { success: true, shortfall } });
    const message = `Done, but incomplete. ${shortfall}`;
    expect(await run({ surface: "mcp" })).toEqual({ success: true, message });
    const incomplete = { success: true, error: shortfall };
    await expect(scheduler.getTaskHistory("nightly", 1)).resolves.toMatchObject([incomplete]);

    const end = startLongAction();
    const asker = new AbortController();
    const waiting = run({ surface: "mcp", abortSignal: asker.signal });
    asker.abort(new Error("Nobody waits"));
    expect(await waiting).toEqual({ message: expect.stringContaining("Still at work") });
    expect(scheduler.isTaskExecuting("nightly")).toBe(true);
    end();
    await vi.waitFor(() => expect(scheduler.isTaskExecuting("nightly")).toBe(false));
  });

  it("tells AI programs of no task of another vault or of a datastore that is closed to them", async () => {
    const findDatastoreOpenToAi = async (vaultId: string, { value }: DatastoreKey) =>
      vaultId === "vault-1a" && value === "open" ? 1 : null;
    bindServices({ DatastoreSubsystem: { service: { findDatastoreOpenToAi } } });
    const inputs = {
      update: {},
      open: { vaultId: "vault-1a", datastoreId: "open" },
      "open-export": { exportConfig: { datastoreId: "open" } },
      elsewhere: { vaultId: "vault-2b" },
      closed: { vaultId: "vault-1a", datastoreId: "closed" },
      "closed-export": { exportConfig: { datastoreId: "closed" } },
    };
    for (const [id, actionInput] of Object.entries(inputs)) {
      await scheduler.registerTask({ ...NIGHTLY, id, actionInput });
    }
    const ctx = userContext("vault-1a", "vault-2b");
    ctx.updatePath("environment", "activeVaultId", "vault-1a");
    const ask = async (surface: "mcp" | "in-app") => {
      const invocation = testInvocation(ctx, { surface });
      const list = await actions.get("scheduler.listTasks")!.execute({}, invocation);
      const found = await actions.get("scheduler.getTask")!.execute({ taskId: "closed" }, invocation);
      const { tasks } = TaskListResponseSchema.parse(list);
      return [tasks.map(({ id }) => id), TaskResponseSchema.parse(found).task?.id];
    };
    expect(await ask("mcp")).toEqual([["update", "open", "open-export"], undefined]);
    expect(await ask("in-app")).toEqual([Object.keys(inputs), "closed"]);
    const run = (taskId: string) =>
      actions.get("scheduler.triggerNow")!.execute({ taskId }, testInvocation(ctx, { surface: "mcp" }));
    await expect(run("open")).resolves.toMatchObject({ success: true });
    await expect(run("elsewhere")).rejects.toThrow("Task elsewhere not found");
    const invocation = testInvocation(ctx, { surface: "mcp" });
    const askAbout = async (taskId: string) =>
      actions.get("scheduler.triggerNow")!.buildApprovalPayload!({ taskId }, invocation);
    const source = { label: "Source", value: "open" };
    for (const taskId of ["open", "open-export"]) {
      await expect(askAbout(taskId)).resolves.toMatchObject({
        inputSummary: [{ label: "Task", value: NIGHTLY.name }, source],
      });
    }
    await expect(askAbout("closed")).rejects.toThrow("Task closed not found");
  });
});
