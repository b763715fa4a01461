import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { bindServices } from "../../../../services/testing/bind-services.ts";
import { ScheduledImportTasks } from "./scheduled-import-tasks.ts";
import { startSchedules, VAULT } from "./testing/start-schedules.ts";

const DAY_MS = 24 * 3_600_000;
const TODAY = Date.UTC(2026, 0, 15, 9);

let started: Awaited<ReturnType<typeof startSchedules>>;
let tasks: ScheduledImportTasks;

beforeEach(async () => {
  vi.useFakeTimers({ now: TODAY, toFake: ["setTimeout", "clearTimeout", "Date"] });
  started = await startSchedules();
  tasks = new ScheduledImportTasks(started.logger);
});

afterEach(() => {
  tasks.shutdown();
  vi.useRealTimers();
});

async function addTask(
  id: string,
  actionInput: Record<string, unknown>,
  enabled = true,
  taskKind = "import",
): Promise<void> {
  await started.scheduler.registerTask({
    id,
    name: id,
    cronExpression: "0 3 * * *",
    timezone: "UTC",
    enabled,
    actionInput,
    actionId: "import.scheduledUpdate",
    taskKind,
  });
}

/** Starts the application anew. */
async function restart() {
  await started.scheduler.shutdown();
  started.scheduler = await started.startScheduler();
  await tasks.reregisterScheduledTaskHandlers();
}

it("goes on with the tasks that still have something to keep up to date", async () => {
  started.addDatastore("notes", {});
  await addTask("new", { vaultId: VAULT });
  await addTask("bound", { vaultId: VAULT, datastoreId: "notes" });
  await addTask("paused", { vaultId: VAULT }, false);
  await addTask("lost-datastore", { vaultId: VAULT, datastoreId: "gone" });
  await addTask("lost-database", { vaultId: VAULT, datastoreId: "packed" });
  mkdirSync(join(started.home, "datastores", "packed", "events", "1"), { recursive: true });
  const vaultService = { getVaultDataPath: async () => started.home };
  bindServices({ FileSystemInfra: { vaultService } });
  await addTask("lost-vault", { vaultId: "vault-9" });
  await addTask("no-vault", {});
  await restart();
  const states = started.scheduler.getTasksByKind("import").map(({ id, enabled }) => [id, enabled]);
  expect(Object.fromEntries(states)).toEqual({
    new: true,
    bound: true,
    paused: false,
    "lost-database": true,
    "no-vault": false,
  });
});

it("keeps every task while nobody can tell whether its vault is there", async () => {
  await addTask("lost-vault", { vaultId: "vault-9" });
  bindServices({ VaultSubsystem: { hasVault: () => Promise.reject(new Error("The register is locked")) } });
  await restart();
  expect(started.scheduler.getTask("lost-vault")?.enabled).toBe(true);
});

it("makes up once for the runs that were due while the application did not run, exports last", async () => {
  const ranAt = (timestamp: number) => ({ vaultId: VAULT, lastExecution: { timestamp } });
  vi.setSystemTime(TODAY - 5 * DAY_MS);
  await addTask("backup", ranAt(TODAY - 4 * DAY_MS), true, "export");
  await addTask("missed", ranAt(TODAY - 4 * DAY_MS));
  await addTask("never-run", { vaultId: VAULT });
  await addTask("run-with-wrong-clock", ranAt(TODAY + 400 * DAY_MS));
  await addTask("done", ranAt(TODAY - DAY_MS / 8));
  await addTask("paused", ranAt(0), false);
  vi.setSystemTime(TODAY);
  await addTask("made-today", { vaultId: VAULT });
  await restart();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(started.invoke).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(90_000);
  await vi.waitFor(() => expect(started.invoke).toHaveBeenCalledTimes(4));
  const inputs = started.invoke.mock.calls.map(([, input]) => input);
  expect(inputs).toMatchObject([
    { _taskId: "missed", _triggeredBy: "cron" },
    { _taskId: "never-run", _triggeredBy: "cron" },
    { _taskId: "run-with-wrong-clock", _triggeredBy: "cron" },
    { _taskId: "backup", _triggeredBy: "cron" },
  ]);
});

it("makes up for a missed run while an earlier one takes hours", async () => {
  vi.setSystemTime(TODAY - 5 * DAY_MS);
  for (const id of ["mailbox", "notes"]) await addTask(id, { vaultId: VAULT });
  vi.setSystemTime(TODAY);
  await restart();
  const mailbox = Promise.withResolvers<{ success: true; data: object }>();
  started.invoke.mockReturnValueOnce(mailbox.promise);
  await vi.advanceTimersByTimeAsync(60_000);
  await vi.waitFor(() => expect(started.invoke).toHaveBeenCalledOnce());
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  await vi.waitFor(() => expect(started.invoke).toHaveBeenCalledTimes(2));
  mailbox.resolve({ success: true, data: {} });
});

it("has updates from a service wait for locked keys, and run once when those can be read", async () => {
  const opening = Promise.withResolvers<void>();
  let isLocked = true;
  bindServices({
    SecretStore: {
      hasSecret: (scope: string) => scope === "api-token:readwise",
      isKnownToBeLocked: async () => isLocked,
    },
    EncryptionService: { whenEncryptionAvailable: () => opening.promise },
  });
  await addTask("highlights", { vaultId: VAULT, datasourceName: "readwise" });
  await addTask("bookmarks", { vaultId: VAULT, datasourceName: "raindrop" });
  await restart();
  const { scheduler, invoke } = started;

  vi.setSystemTime(TODAY + 3 * DAY_MS);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await scheduler.triggerScheduledRun("highlights")).toBe("");
  expect(scheduler.listTasksAwaitingKeys()).toEqual(["highlights"]);
  expect(await scheduler.getTaskHistory("highlights")).toEqual([]);
  const countRuns = () =>
    invoke.mock.calls.filter(([, input]) => (input as { _taskId: string })._taskId === "highlights").length;
  expect(countRuns()).toBe(0);
  // Without a key there is nothing to wait for: the run tells what is missing.
  expect(await scheduler.triggerScheduledRun("bookmarks")).not.toBe("");

  isLocked = false;
  const run = Promise.withResolvers<{ success: true; data: object }>();
  invoke.mockReturnValueOnce(run.promise);
  opening.resolve();
  await vi.waitFor(() => expect(countRuns()).toBe(1));
  // It may be due again at that very moment.
  expect(await scheduler.triggerScheduledRun("highlights")).toBe("");
  // Who has unlocked them to have it run now gets the same run.
  const asked = scheduler.triggerTaskNow("highlights");
  run.resolve({ success: true, data: {} });
  await asked;
  expect(await scheduler.getTaskHistory("highlights")).toHaveLength(1);
  expect(scheduler.listTasksAwaitingKeys()).toEqual([]);
});
