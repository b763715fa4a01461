import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { ImportV2EventType } from "../../../../../../shared/channels/import.ts";
import type { ImportAcknowledgment } from "../../../../../../shared/imports/import-acknowledgment.ts";
import type { ImportInput } from "../../../../../../shared/imports/import-input.ts";
import { createBusEvent } from "../../../../core/event-bus/bus-event.ts";
import { CentralEventBus } from "../../../../core/event-bus/central-event-bus.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { ScheduledTaskConfig } from "../../../../services/scheduler/scheduled-task-config.ts";
import type { BaseDatastoreImportSchedule } from "./import-schedule.ts";
import { ScheduledUpdates } from "./scheduled-updates.ts";

const TASK = "folder-auto-import-1";
const RECORD: BaseDatastoreImportSchedule = {
  vaultId: "vault-1a",
  datasourceName: "filesystem",
  source: { type: "directory", path: "/notes" },
  datastoreConfig: { name: "Notes" },
  colour: "red",
};

let bus: CentralEventBus;
let task: ScheduledTaskConfig | undefined;
let updates: ScheduledUpdates;
let datastores: string[];
let rebuild: Promise<void>;
const start = vi.fn<(input: ImportInput) => Promise<ImportAcknowledgment>>();
const unregisterTask = vi.fn(async () => {});

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 15, 3) });
  bus = new CentralEventBus();
  datastores = [];
  rebuild = Promise.resolve();
  const schedule = { cronExpression: "0 * * * *", timezone: "UTC", enabled: true };
  const action = { actionId: "import.scheduledUpdate", actionInput: { ...RECORD }, taskKind: "import" };
  task = { id: TASK, name: "Notes", ...schedule, ...action };
  unregisterTask.mockClear();
  start.mockReset().mockImplementation(async () => {
    const importId = `import-${start.mock.calls.length}`;
    return { accepted: true, importId, taskId: importId, message: "", estimatedTime: 1 };
  });
  const updateActionInput = async (taskId: string, actionInput: Record<string, unknown>) => {
    if (!task) throw new Error(`Task ${taskId} not found in database`);
    task.actionInput = actionInput;
  };
  const callbacks = {
    handleStartImport: start,
    updateActionInput,
    unregisterTask,
    getTask: () => task,
    whenRebuilt: () => rebuild,
    hasDatastore: async (_: string, guid: string) => datastores.includes(guid),
    findPlace: async () => undefined,
    resolveRoamDiscoveryService: async () => undefined,
    getEventBus: () => bus,
  };
  updates = new ScheduledUpdates(callbacks, OTelLoggerFactory.getLogger("kestrune.test"));
});

afterEach(() => {
  updates.shutdown();
  vi.useRealTimers();
});

/** As the scheduler does, with the record as it is then. */
const fire = (_triggeredBy: "cron" | "manual" = "manual") =>
  updates.execute({ ...(task?.actionInput as typeof RECORD), _triggeredBy, _taskId: TASK });

async function end(type: string, importId: string, details: object): Promise<void> {
  await vi.advanceTimersByTimeAsync(0);
  const data = { importId, ...details };
  bus.publish(createBusEvent({ type, category: "SYSTEM", severity: "info", data }));
  await vi.advanceTimersByTimeAsync(0);
}

const complete = (importId: string, datastoreId = importId) =>
  end(ImportV2EventType.OPERATION_COMPLETED, importId, { datastoreId });

it("makes a datastore at the first run, and updates it from then on", async () => {
  const first = fire();
  await end(ImportV2EventType.OPERATION_COMPLETED, "another-import", { datastoreId: "other" });
  await complete("import-1");
  expect(await first).toEqual({ success: true, importId: "import-1", datastoreId: "import-1" });
  const lastExecution = { timestamp: Date.now(), success: true, durationMs: 0, importId: "import-1" };
  expect(task?.actionInput).toEqual({ ...RECORD, datastoreId: "import-1", lastExecution });

  const second = fire();
  await end(ImportV2EventType.UPDATE_OPERATION_COMPLETED, "import-2", { datastoreId: "import-1" });
  expect(await second).toMatchObject({ success: true, datastoreId: "import-1" });
  expect(start.mock.calls.map(([{ datastoreId }]) => datastoreId)).toEqual([undefined, "import-1"]);
});

it("starts no second import while a long one goes on, and learns of its datastore in the end", async () => {
  const first = fire();
  await vi.advanceTimersByTimeAsync(11 * 60 * 60_000);
  // As long as the run isn't noted, the next start makes up for it.
  expect(task?.actionInput).not.toHaveProperty("lastExecution");

  const second = fire();
  await complete("import-1");
  const success = { success: true, datastoreId: "import-1" };
  expect([await first, await second]).toMatchObject([success, success]);
  expect(start).toHaveBeenCalledOnce();
  expect(task?.actionInput).toMatchObject({ datastoreId: "import-1", lastExecution: { success: true } });
});

it("goes on with the datastore of a first import that was cut off, as long as it is there", async () => {
  const first = fire();
  await end(ImportV2EventType.OPERATION_FAILED, "import-1", { error: { message: "Import cancelled" } });
  expect(await first).toEqual({ success: false, error: "Import failed: Import cancelled" });
  expect(task?.actionInput).toMatchObject({ lastExecution: { success: false }, colour: "red" });
  datastores = ["import-1"];
  void fire();
  await complete("import-2", "import-1");
  expect(start.mock.lastCall?.[0].datastoreId).toBe("import-1");
  expect(task?.actionInput).toMatchObject({ datastoreId: "import-1" });
  expect(task?.actionInput).not.toHaveProperty("firstImportId");
});

it("waits while its vault is being rebuilt", async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  rebuild = promise;
  const run = fire();
  await vi.advanceTimersByTimeAsync(0);
  expect(start).not.toHaveBeenCalled();
  resolve();
  await complete("import-1");
  expect(await run).toMatchObject({ success: true });
});

it("takes a task that was deleted meanwhile for done", async () => {
  const run = fire();
  await vi.advanceTimersByTimeAsync(0);
  task = undefined;
  await complete("import-1");
  expect(await run).toMatchObject({ success: true });
  expect(unregisterTask).toHaveBeenCalledExactlyOnceWith(TASK);
});

it("tells why an import was not accepted, and can start the next one", async () => {
  start.mockResolvedValueOnce({ accepted: false, importId: "", message: "Queue full" });
  expect(await fire()).toEqual({ success: false, error: "Queue full" });
  expect(task?.actionInput).toEqual(RECORD);
  start.mockRejectedValueOnce(new Error("No disk"));
  expect(await fire()).toEqual({ success: false, error: "No disk" });
  expect(task?.actionInput.lastExecution).toMatchObject({ success: false, error: "No disk" });
  void fire();
  expect(start).toHaveBeenCalledTimes(2);
  await vi.advanceTimersByTimeAsync(0);
  expect(start).toHaveBeenCalledTimes(3);
});

it("updates once, without a task, for whoever asks", async () => {
  const run = updates.execute({ ...RECORD, datastoreId: "notes", _triggeredBy: "manual" });
  await complete("import-1", "notes");
  expect(await run).toMatchObject({ success: true, datastoreId: "notes" });
  expect(task?.actionInput).toEqual(RECORD);
});

it("runs once for each time of the schedule, also when the clock is set back", async () => {
  const run = fire("cron");
  await complete("import-1");
  await run;
  vi.setSystemTime(Date.UTC(2026, 0, 15, 2, 59, 58));
  await vi.advanceTimersByTimeAsync(2_000);
  expect(await fire("cron")).toEqual({ success: true, datastoreId: "import-1" });
  expect(start).toHaveBeenCalledOnce();
  vi.setSystemTime(Date.UTC(2026, 0, 15, 4));
  void fire("cron");
  await vi.advanceTimersByTimeAsync(0);
  expect(start).toHaveBeenCalledTimes(2);
});
