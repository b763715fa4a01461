import { existsSync, readdirSync, readFileSync, renameSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, it, vi } from "vitest";
import { ExportEventType, ExportIpcChannel } from "../../../../shared/channels/export.ts";
import { VaultEventType } from "../../../../shared/channels/vault.ts";
import type { ChosenFolder, ExportAcknowledgment } from "../../../../shared/exports/export-requests.ts";
import { agentContext } from "../../database/testing/test-contexts.ts";
import { findExportObstacle } from "./runs/running-exports.ts";
import { NOTES, startExports, VAULT } from "./testing/start-exports.ts";

const { START_EXPORT, SELECT_OUTPUT_DIRECTORY, GET_STATUS, CANCEL_EXPORT, CAN_RECONSTRUCT } =
  ExportIpcChannel;

it("exports for the window into the folder that its user chose, and records it", {
  timeout: 30_000,
}, async () => {
  const { ask, events, request, vault, waitForEnd } = await startExports();
  const { outputPathGrantId } = (await ask(SELECT_OUTPUT_DIRECTORY)) as ChosenFolder;
  const wish = { ...request, outputPathGrantId };
  const { accepted, exportId } = (await ask(START_EXPORT, wish)) as ExportAcknowledgment;
  expect(accepted).toBe(true);
  expect(await ask(GET_STATUS, { exportId })).toMatchObject({ exportId, status: "running" });

  const end = await waitForEnd();
  expect(end).toMatchObject({ exportId, datastoreName: "Notes", statistics: { totalBlocks: 1 } });
  const files = readdirSync(end.outputPath as string);
  const document = files.find((name) => name.endsWith(".md"))!;
  expect(readFileSync(join(end.outputPath as string, document), "utf8")).toContain("Buy tea");
  expect(events[0]).toMatchObject([ExportEventType.STARTED, { targetFormat: "markdown" }]);
  await vi.waitUntil(() => vault.get("SELECT 1 FROM event_export WHERE datastore_guid = ?", NOTES));
  expect(await ask(GET_STATUS, { exportId })).toBeNull();

  expect(await ask(START_EXPORT, wish)).toMatchObject({
    accepted: false,
    message: expect.stringContaining("has been used"),
  });
});

it("lets the window name no folder by itself, whoever it claims to be", async () => {
  const { ask, events, request, subsystem } = await startExports();
  const claim = { ...request, caller: { type: "scheduler" } };
  const refusal = { accepted: false, message: "Choose a folder for the export first." };
  expect(await ask(START_EXPORT, claim)).toMatchObject(refusal);
  const { outputPathGrantId } = (await ask(SELECT_OUTPUT_DIRECTORY)) as ChosenFolder;
  subsystem.publish(VaultEventType.VAULT_SELECTED, { vault: { id: VAULT } });
  const late = await ask(START_EXPORT, { ...request, outputPathGrantId });
  expect(late).toMatchObject({ accepted: false, message: expect.stringContaining("another vault") });
  expect(events.filter(([type]) => type === ExportEventType.STARTED)).toEqual([]);
});

it("asks the user what an agent may export where, and hides what is closed to the AI", async () => {
  const { actions, addDatastore, request, vault, datastore } = await startExports();
  addDatastore("secret", { ai_access: "denied", name: "Diary" });
  const agent = agentContext("trusted", VAULT);
  const cards: unknown[] = [];
  actions.setHITLAdapter({
    requestApproval: async ({ approvalData }) => {
      cards.push(approvalData);
      return { status: "rejected" };
    },
  });
  const start = async (datastoreId: string) => {
    const wish = { ...request, datastoreId, datastoreName: "Harmless" };
    const result = await actions.invoke("export.start", wish, agent, { surface: "mcp" });
    return result.success ? result.data : result.error;
  };
  expect(await start(NOTES)).toMatchObject({ type: "hitl-rejected" });
  vault.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", datastore);
  for (const guid of ["secret", "missing", NOTES]) {
    const message = expect.stringContaining(`Datastore not found: ${guid}`);
    expect(await start(guid)).toMatchObject({ type: "execution", message });
  }
  expect(cards).toMatchObject([{ summary: `Write “Notes” as files into ${request.outputPath}` }]);
});

it("exports for an agent from the agent’s vault, whichever is open", async () => {
  const { actions, datastore, events, openOtherVault, request, waitForEnd } = await startExports();
  actions.setHITLAdapter({ requestApproval: async () => ({ status: "approved" }) });
  await openOtherVault();
  // Models know it by its number.
  const wish = { ...request, datastoreId: datastore };
  const agent = agentContext("trusted", VAULT);
  expect(await actions.invoke("export.start", wish, agent, { surface: "mcp" })).toMatchObject({
    data: { success: true, message: "Exported successfully" },
  });
  expect(events[0]).toMatchObject([ExportEventType.STARTED, { vaultId: VAULT }]);
  expect(await waitForEnd()).toMatchObject({ statistics: { filesCreated: 1 } });
});

it("keeps the permission for a folder when an export can't begin", async () => {
  const { ask, outputPath, request, waitForEnd } = await startExports();
  const { outputPathGrantId } = (await ask(SELECT_OUTPUT_DIRECTORY)) as ChosenFolder;
  const wish = { ...request, outputPathGrantId };
  const away = `${outputPath} on a drive`;
  renameSync(outputPath, away);
  expect(await ask(START_EXPORT, wish)).toMatchObject({
    accepted: false,
    message: expect.stringContaining("connect it"),
  });
  renameSync(away, outputPath);
  expect(await ask(START_EXPORT, { ...wish, targetFormat: "source" })).toMatchObject({
    accepted: false,
    unavailable: { reason: "reconstruction-not-available" },
  });
  expect(await ask(START_EXPORT, wish)).toMatchObject({ accepted: true });
  await waitForEnd();
});

it("makes a new folder only for those who can't choose one, and only when they begin", async () => {
  const { actions, ask, folder, open, request } = await startExports();
  const outputPath = join(folder, "new/one");
  open.mockResolvedValue({ canceled: false, filePaths: [outputPath] });
  const { outputPathGrantId } = (await ask(SELECT_OUTPUT_DIRECTORY)) as ChosenFolder;
  const wish = { ...request, outputPath };
  expect(await ask(START_EXPORT, { ...wish, outputPathGrantId })).toMatchObject({
    accepted: false,
    message: expect.stringContaining("is not there. If it is on another drive"),
  });
  expect(existsSync(outputPath)).toBe(false);
  const schedule = { name: "Daily", cronExpression: "0 3 * * *", enabled: true, exportConfig: wish };
  actions.setHITLAdapter({ requestApproval: async () => ({ status: "approved" }) });
  const agent = agentContext("trusted", VAULT);
  await actions.invoke("export.createSchedule", schedule, agent, { surface: "mcp" });
  expect(existsSync(outputPath)).toBe(true);
});

it("leaves exports without an end when the application closes", async () => {
  const { events, request, subsystem, outputPath } = await startExports();
  const temp = join(dirname(outputPath), "temp");
  const isAtWork = () => existsSync(temp) && readdirSync(temp).length > 0;
  await subsystem.handleStartExportInternal({ ...request, caller: { type: "internal" } });
  await vi.waitUntil(isAtWork, { timeout: 20_000, interval: 5 });
  await subsystem.shutdown();
  // Its thread ends a moment later.
  await vi.waitUntil(() => !isAtWork(), { timeout: 20_000 });
  expect(events.map(([type]) => type)).not.toContain(ExportEventType.CANCELLED);
  expect(events.map(([type]) => type)).not.toContain(ExportEventType.FAILED);
});

it("tells of a cancelled export at once, whose source may be deleted from then on", {
  timeout: 30_000,
}, async () => {
  const { ask, events, request, subsystem, waitForEnd } = await startExports();
  const { exportId } = await subsystem.handleStartExportInternal({
    ...request,
    caller: { type: "internal" },
  });
  expect(findExportObstacle(VAULT, NOTES)).toContain("“Notes” is being exported");
  expect(await ask(CANCEL_EXPORT, { exportId })).toMatchObject({ success: true });
  expect(findExportObstacle(VAULT)).toBeUndefined();
  expect(events.at(-1)).toMatchObject([ExportEventType.CANCELLED, { exportId }]);
  expect(await ask(CANCEL_EXPORT, { exportId })).toEqual({
    success: false,
    message: `Export not found: ${exportId}`,
  });
  expect(await waitForEnd()).toMatchObject({
    exportId,
    error: { code: "CANCELLED", message: "Cancelled by user" },
  });
});

it("says why a source can't be given back as it was", async () => {
  const { ask, request, subsystem, outputPath } = await startExports();
  expect(await ask(CAN_RECONSTRUCT, { datastoreId: NOTES })).toEqual({
    eligible: false,
    reason: "no-emitter-for-datasource",
    datasource: "markdown",
  });
  const order = { ...request, targetFormat: "source", caller: { type: "internal" } };
  expect(await subsystem.handleStartExportInternal(order)).toMatchObject({
    accepted: false,
    unavailable: { reason: "reconstruction-not-available" },
  });
  expect(existsSync(join(outputPath, "Notes"))).toBe(false);
});
