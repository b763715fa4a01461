/*
 * Tests scheduled exports from the creation of a schedule to the outcome of a run, for the window
 * and for agents. openScheduler keeps tasks in a map, and startWithSchedule joins it to a started
 * export system, creates one schedule and returns a run function. Nothing fires by the clock: a
 * test calls run itself, which invokes the action with the stored input. The tests then look at
 * answers, published events, stored tasks and the folders on disk. Those that wait for a whole
 * export have a longer timeout.
 */
import { existsSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { ExportEventType, ExportIpcChannel } from "../../../../../shared/channels/export.ts";
import type {
  CreatedExportSchedule,
  ExportScheduleList,
} from "../../../../../shared/exports/export-schedules.ts";
import { agentContext, appContext } from "../../../database/testing/test-contexts.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../datastore/datastore-metadata-kv.ts";
import type { ScheduledTaskConfig } from "../../scheduler/scheduled-task-config.ts";
import type { SchedulerSubsystem } from "../../scheduler/scheduler-subsystem.ts";
import { NOTES, startExports, VAULT } from "../testing/start-exports.ts";

const {
  CREATE_EXPORT_SCHEDULE,
  UPDATE_EXPORT_SCHEDULE,
  LIST_EXPORT_SCHEDULES,
  DELETE_EXPORT_SCHEDULE,
  SELECT_OUTPUT_DIRECTORY,
} = ExportIpcChannel;

/** Keeps tasks as the scheduler does. */
function openScheduler(tasks: readonly Partial<ScheduledTaskConfig>[] = []) {
  const stored = new Map(tasks.map((task) => [task.id!, task as ScheduledTaskConfig]));
  // Changes go into the stored object itself, so a task that was fetched earlier shows them too.
  // For an unknown id this throws, as there is nothing to assign to.
  const change = (id: string, changes: object) => void Object.assign(stored.get(id)!, changes);
  const scheduler = {
    registerTask: vi.fn(async (task: ScheduledTaskConfig) => {
      // Lets a test have one task that the scheduler rejects. It throws before anything is stored.
      if (task.cronExpression === "never") throw new Error("Invalid schedule");
      stored.set(task.id, task);
    }),
    updateSchedule: async (id: string, updates: object) => change(id, updates),
    disableTask: async (id: string) => change(id, { enabled: false }),
    updateActionInput: async (id: string, actionInput: object) => change(id, { actionInput }),
    unregisterTask: async (id: string) => void stored.delete(id),
    getTask: (id: string) => stored.get(id),
    getAllTasks: () => [...stored.values()],
  };
  // registerTask is returned a second time as the mock, because the cast scheduler no longer shows
  // its recorded calls.
  return { scheduler: scheduler as unknown as SchedulerSubsystem, registerTask: scheduler.registerTask };
}

async function startWithSchedule(changes: object = {}) {
  const { scheduler } = openScheduler();
  const started = await startExports({ scheduler });
  const { actions, ask, request } = started;
  const wish = { name: "Weekly", cronExpression: "0 3 * * 1", timezone: "UTC", enabled: true };
  // The changes win over the fields of the usual request, so that a test can ask for another
  // format, for example.
  const exportConfig = { ...request, ...changes };
  const answer = await ask(CREATE_EXPORT_SCHEDULE, { ...wish, exportConfig });
  const { scheduleId } = answer as CreatedExportSchedule;
  const list = async () => ((await ask(LIST_EXPORT_SCHEDULES)) as ExportScheduleList).schedules;
  const run = async () => {
    // The stored input is read anew at each run, so changes between two runs count. The two names
    // with an underscore are added for the run only.
    const input = {
      ...scheduler.getTask(scheduleId)!.actionInput,
      _taskId: scheduleId,
      _triggeredBy: "cron",
    };
    const result = await actions.invoke("export.scheduledExport", input, appContext(), {
      surface: "internal",
    });
    // The data may itself say success false, when the action ran but the export didn't succeed.
    // The error is for an invocation that didn't get through.
    return result.success ? result.data : result.error;
  };
  return { ...started, answer, list, run, scheduleId, scheduler };
}

it("exports by itself, and keeps what the user changes meanwhile", { timeout: 30_000 }, async () => {
  const { answer, ask, eventBus, list, run, scheduleId, scheduler } = await startWithSchedule();
  expect(answer).toMatchObject({ success: true, nextRunAt: expect.any(Number) });
  const changed = { targetFormat: "csv", datastoreId: "x", datastoreName: "X", outputPath: "/x" };
  // The change comes while the export runs. Recording the outcome afterwards must not bring back
  // the old configuration or enable the schedule again.
  eventBus.subscribe(ExportEventType.STARTED, () => {
    void ask(UPDATE_EXPORT_SCHEDULE, { scheduleId, updates: { exportConfig: changed, enabled: false } });
  });
  const outcome = await run();
  expect(outcome).toEqual({ success: true, exportId: expect.any(String) });
  expect(await list()).toMatchObject([{ exportConfig: changed, enabled: false, lastRunSuccess: true }]);
  const { actionInput } = scheduler.getTask(scheduleId)!;
  // What was added for the run, such as _taskId, must not get into the stored input.
  expect(Object.keys(actionInput).filter((key) => key.startsWith("_"))).toEqual([]);
});

it("tells what a run has lacked", { timeout: 30_000 }, async () => {
  const { run, vault } = await startWithSchedule();
  const lost = { resource_uri: `res://${"a".repeat(64)}.png`, filename: "map.png" };
  const metadata = JSON.stringify({ component_entities: [{ entity_properties: lost }] });
  // Without a WHERE, each block points to the same absent file, which is still counted once. The
  // run succeeds all the same and only tells the shortfall.
  vault.run("UPDATE block SET metadata = ?", metadata);
  expect(await run()).toMatchObject({ success: true, shortfall: "1 file is missing." });
});

it("hears of an export that fails at once", { timeout: 30_000 }, async () => {
  // The window can create a schedule with an unknown format, so this shows only in the run.
  const { list, run } = await startWithSchedule({ targetFormat: "stone tablets" });
  const error = "Unsupported export format: stone tablets";
  expect(await run()).toEqual({ success: false, error });
  // This failure is recorded as a run, unlike a refusal before the start.
  expect(await list()).toMatchObject([{ lastRunSuccess: false }]);
});

it("tells why a run can't begin, and doesn't count it", async () => {
  const { events, list, outputPath, run } = await startWithSchedule();
  // The folder goes after the schedule was created, so only the run can notice it.
  rmSync(outputPath, { recursive: true });
  const error = `The folder “${outputPath}” is not there. If it is on another drive, connect it.`;
  expect(await run()).toEqual({ success: false, error });
  const told = events.filter(([type]) => type.startsWith("export:v2:"));
  // The refusal appears as a start followed by a failure, so that those who listen for exports
  // hear of it. The filter leaves out events of other kinds.
  expect(told).toMatchObject([
    [ExportEventType.STARTED, { datastoreName: "Notes" }],
    [ExportEventType.FAILED, { error: { message: error } }],
  ]);
  // No run is recorded, and the missing folder must not be made anew: it may belong to a drive
  // that isn't connected.
  expect((await list())[0]).not.toHaveProperty("lastRunAt");
  expect(existsSync(outputPath)).toBe(false);
});

it("answers agents that an export has failed, and why", async () => {
  const { actions, outputPath, run, scheduleId, scheduler } = await startWithSchedule();
  // Runs the action directly and puts its answer beside an execution id, so the agent's action
  // gets a real refusal to pass on.
  scheduler.runTaskNow = async () => ({ executionId: "run-1", ...((await run()) as object) });
  rmSync(outputPath, { recursive: true });
  actions.setHITLAdapter({ requestApproval: async () => ({ status: "approved" }) });
  const agent = agentContext("trusted", VAULT);
  const result = await actions.invoke("export.triggerNow", { scheduleId }, agent, { surface: "in-app" });
  // The path differs from run to run, so only the words around it are compared.
  const message = expect.stringMatching(/^The folder “.*” is not there/);
  // The invocation itself succeeds. That the export failed is said within its data.
  expect(result).toMatchObject({ data: { success: false, message } });
});

it("gives agents a regular export with files, in a format that there is", async () => {
  const { scheduler } = openScheduler();
  const { actions, request: exportConfig } = await startExports({ scheduler });
  const requestApproval = vi.fn(async () => ({ status: "approved" }) as const);
  actions.setHITLAdapter({ requestApproval });
  const schedule = (changes: object) => {
    const wish = { name: "Nightly", cronExpression: "0 3 * * *", enabled: true };
    const request = { ...wish, exportConfig: { ...exportConfig, ...changes } };
    return actions.invoke("export.createSchedule", request, agentContext("trusted", VAULT), {
      surface: "in-app",
    });
  };
  const message = "There is no format “pdf”. There are: markdown, csv, html, enex, roam-json, source.";
  expect(await schedule({ targetFormat: "pdf" })).toMatchObject({ success: false, error: { message } });
  // An unknown format is refused before anybody is asked, so no approval is spent on a schedule
  // that couldn't run.
  expect(requestApproval).not.toHaveBeenCalled();
  expect(await schedule({})).toMatchObject({ data: { success: true } });
  // The stored options must ask for one document per root.
  expect(scheduler.getAllTasks()).toMatchObject([
    { actionInput: { exportConfig: { options: { documentPer: "root" } } } },
  ]);
});

it("can't go into a folder that a source follows, of which a single export is only told", async () => {
  const { scheduler } = openScheduler();
  const { actions, addDatastore, ask, folder, outputPath, request, vault } = await startExports({
    scheduler,
  });
  actions.setHITLAdapter({ requestApproval: async () => ({ status: "approved" }) });
  const datasource = addRow(vault, "datasource", { name: "filesystem" });
  // The source takes in the folder in which the exports' output path lies.
  const documents = addDatastore("guid-of-documents", { name: "Documents", datasource, source_uri: folder });
  const schedule = { name: "Daily", cronExpression: "0 3 * * *", enabled: true, exportConfig: request };
  const reason = "takes in whatever lies there, so also each export. Choose a folder outside of it.";
  const message = `The source “Documents” ${reason}`;
  expect(await ask(CREATE_EXPORT_SCHEDULE, schedule)).toMatchObject({ success: false, message });
  // The dialog still gives the path and only names the source beside it, while the schedule above
  // is refused.
  expect(await ask(SELECT_OUTPUT_DIRECTORY)).toMatchObject({ path: outputPath, takenInBy: "Documents" });

  // Agents may no longer see this source. They get the same refusal, but must not learn its name
  // from it.
  vault.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", documents);
  const agent = agentContext("trusted", VAULT);
  const result = await actions.invoke("export.createSchedule", schedule, agent, { surface: "in-app" });
  expect(result).toMatchObject({ data: { success: false, message: `A source ${reason}` } });

  // Meanwhile it was read elsewhere.
  const followed = JSON.stringify({ path: join(folder, "out") });
  // The place noted here now counts instead of source_uri. The output path lies outside of it, so
  // there is no warning, and the same schedule is accepted.
  createQueryBuilderDatastoreMetadataKv(vault).write(documents, "followedPlace", followed);
  expect(await ask(SELECT_OUTPUT_DIRECTORY)).not.toHaveProperty("takenInBy");
  expect(await ask(CREATE_EXPORT_SCHEDULE, schedule)).toMatchObject({ success: true });
});

it("goes on with the chosen entries when the vault has new numbers, and tells what is gone", {
  timeout: 30_000,
}, async () => {
  const { addEntry, ask, run, scheduleId, scheduler, vault, request } = await startWithSchedule();
  // Chooses entries by the vault's own numbers, as the window does.
  const choose = (...blockIds: number[]) => ({
    ...request,
    selection: { type: "block-ids", blockIds } as const,
  });
  const chosen = choose(addEntry("milk"), addEntry("gone"));
  // As versions before kept it.
  await ask(UPDATE_EXPORT_SCHEDULE, { scheduleId, updates: { exportConfig: chosen } });
  // This run still finds both entries by number and notes their uids, which the next line checks.
  // Later runs depend on them.
  expect(await run()).toEqual({ success: true, exportId: expect.any(String) });
  expect(scheduler.getTask(scheduleId)!.actionInput).toMatchObject({ entryUids: ["milk", "gone"] });
  // The vault is emptied and filled again. “other” comes first, so an old number may now be its
  // own, and only the uid surely leads to “milk”.
  vault.run("DELETE FROM block");
  addEntry("other");
  addEntry("milk");
  // Of the two chosen entries “gone” was not added again, which makes one missing document. The
  // run goes on with the other.
  expect(await run()).toMatchObject({ success: true, shortfall: "1 document is missing." });
  // The folder of the second run ends in “-2”. It must hold “milk” alone, not “other”, which was
  // never chosen.
  const [folder] = readdirSync(request.outputPath).filter((name) => name.endsWith("-2"));
  expect(readdirSync(join(request.outputPath, folder!)).filter((name) => name.endsWith(".md"))).toEqual([
    "milk.md",
  ]);

  // Number 99 leads to no entry, so there is nothing to note for later runs, and the schedule is
  // refused when it is created.
  const schedule = { name: "Daily", cronExpression: "0 3 * * *", enabled: true, exportConfig: choose(99) };
  expect(await ask(CREATE_EXPORT_SCHEDULE, schedule)).toMatchObject({ success: false });
});

it("exports from its own vault, whichever is open by then", { timeout: 30_000 }, async () => {
  const { activeVault, ask, events, openOtherVault, request, run, scheduleId, scheduler } =
    await startWithSchedule();
  // Takes the vault out of the stored input. The rest is written back below as a schedule that
  // names no vault.
  const { vaultId, ...input } = scheduler.getTask(scheduleId)!.actionInput;
  expect(vaultId).toBe(VAULT);
  await openOtherVault();
  // A change made while another vault is open must not bind the schedule to that one.
  await ask(UPDATE_EXPORT_SCHEDULE, { scheduleId, updates: { exportConfig: request } });
  expect(scheduler.getTask(scheduleId)!.actionInput).toMatchObject({ vaultId: VAULT });
  expect(await run()).toMatchObject({ success: true });
  // One of an earlier version.
  await scheduler.updateActionInput(scheduleId, input);
  // Now the run has to find the vault that has its source. The next line checks that it is then
  // kept on the schedule.
  expect(await run()).toMatchObject({ success: true });
  expect(scheduler.getTask(scheduleId)!.actionInput).toMatchObject({ vaultId: VAULT });
  // Shows that the runs didn't simply export from the open vault.
  expect(activeVault.id).not.toBe(VAULT);
  const started = events.filter(([type]) => type === ExportEventType.STARTED);
  // One start for each of the two runs, both in the schedule's vault.
  expect(started.map(([, data]) => data.vaultId)).toEqual([VAULT, VAULT]);
});

// Each row gives a title, the vaults that can't be read and the schedules that must therefore
// wait. Only “lost” differs between the rows: it names no vault, so its source might be in an
// unreadable one.
it.each([
  ["ends at a start when no vault has its source any more", [], []],
  ["waits while the vault may be one that can't be read", ["vault-3c"], [["lost", undefined]]],
])("%s", async (_, lostVaults, waiting) => {
  const schedule = (id: string, datastoreId: string, vaultId?: string) => ({
    id: `export-schedule-${id}`,
    cronExpression: "0 3 * * *",
    actionInput: {
      ...(vaultId && { vaultId }),
      exportConfig: { datastoreId, datastoreName: id, targetFormat: "csv", outputPath: "/a" },
    },
  });
  // “lost here” ends in both rows, as its vault can be read and lacks the source. So does “of a
  // lost vault”, since vault-9 is not among the unreadable ones. “old” gets the vault that has its
  // source, and “bound” keeps its own.
  const { scheduler } = openScheduler([
    schedule("lost", "gone"),
    schedule("lost here", "gone", VAULT),
    schedule("of a lost vault", NOTES, "vault-9"),
    schedule("old", NOTES),
    schedule("bound", NOTES, VAULT),
  ]);
  await startExports({ scheduler, lostVaults });
  // The schedules may still be sorted after startExports has answered, so the check is repeated
  // until it holds. The slice cuts off “export-schedule-”, which has 16 characters.
  await vi.waitFor(() =>
    expect(scheduler.getAllTasks().map(({ id, actionInput }) => [id.slice(16), actionInput.vaultId])).toEqual(
      [...waiting, ["old", VAULT], ["bound", VAULT]],
    ),
  );
});

it("starts the stored schedules again, whatever is wrong with one of them", async () => {
  const exportConfig = { datastoreId: "a", datastoreName: "A", targetFormat: "csv", outputPath: "/a" };
  const task = (id: string, cronExpression: string) => ({
    id,
    cronExpression,
    actionInput: { exportConfig },
  });
  const { scheduler, registerTask } = openScheduler([
    task("export-schedule-1", "never"),
    task("import-1", "0 3 * * *"),
    task("export-schedule-2", "0 3 * * *"),
  ]);
  await startExports({ scheduler });
  // The mock also counts the call that threw for “never”, so this shows that the second schedule
  // was tried after it. “import-1” is no export schedule and must not be registered from here.
  expect(registerTask.mock.calls.map(([{ id }]) => id)).toEqual(["export-schedule-1", "export-schedule-2"]);
});

it("leaves the other tasks of the scheduler alone", async () => {
  // The export schedule has nothing but its id here, so deleting it must not depend on a complete
  // action input.
  const { scheduler } = openScheduler([{ id: "backup" }, { id: "export-schedule-1" }]);
  const { ask } = await startExports({ scheduler });
  const remove = (scheduleId: string) => ask(DELETE_EXPORT_SCHEDULE, { scheduleId });
  expect(await remove("backup")).toMatchObject({ success: false });
  expect(await remove("export-schedule-1")).toMatchObject({ success: true });
  expect(scheduler.getAllTasks()).toEqual([{ id: "backup" }]);
});

it("lets agents end only what is exported from their vault, and is open to them", async () => {
  const { actions, request, scheduleId, scheduler, subsystem, vault } = await startWithSchedule();
  actions.setHITLAdapter({ requestApproval: async () => ({ status: "approved" }) });
  // Only the start is awaited, not the end, so that there is an export to cancel.
  const { exportId } = await subsystem.handleStartExportInternal({
    ...request,
    caller: { type: "internal" },
  });
  // Tries to cancel the export and then to delete the schedule, and tells for each whether it
  // worked. An invocation that fails counts as false, just like an answer that says no.
  const endBoth = async (vaultId: string) => {
    const agent = agentContext("trusted", vaultId);
    const results = [
      await actions.invoke("export.cancel", { exportId }, agent, { surface: "mcp" }),
      await actions.invoke("export.deleteSchedule", { scheduleId }, agent, { surface: "mcp" }),
    ];
    return results.map((result) => result.success && (result.data as { success: boolean }).success);
  };
  // The agent works in another vault than the one that is exported from, so it may end neither.
  expect(await endBoth("vault-2b")).toEqual([false, false]);
  // Now the vault is right, but its sources are closed to agents, and this must be enough to
  // refuse both.
  vault.run("UPDATE datastore SET ai_access = 'denied'");
  expect(await endBoth(VAULT)).toEqual([false, false]);
  // The schedule must have outlived the refusals, or the last deletion would prove nothing.
  expect(scheduler.getTask(scheduleId)).toBeDefined();
  vault.run("UPDATE datastore SET ai_access = 'allowed'");
  // The export may be done by then.
  expect(await endBoth(VAULT)).toEqual([expect.any(Boolean), true]);
});
