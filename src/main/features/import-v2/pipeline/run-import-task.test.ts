import { existsSync, mkdirSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { MessageChannel, type MessagePort, Worker } from "node:worker_threads";
import { expect, it, onTestFinished, vi } from "vitest";
import { noteFolderMarked } from "../../../filesystem/vaults/folder-traces.ts";
import { PARSER_VERSION } from "../parsing/parser-version.ts";
import { claimCancellation, startCommitRace } from "./commit-race.ts";
import type { ImportWorkerMessage } from "./import-progress-messages.ts";
import { runImportTask } from "./run-import-task.ts";
import { TestPlugin } from "./test-plugin.ts";
import { createTestVault, importTask, runInThread } from "./testing/import-worker-run.ts";
import { V2PluginRegistry } from "./v2-plugin-registry.ts";

const ONE_PAGE = {
  type: "data",
  data: { pages: [{ id: "page", title: "Page", children: [{ id: "child", content: "Text" }] }] },
} as const;

function refuse(message: ImportWorkerMessage, port: MessagePort): void {
  if (message.type !== "commit-gate-request") return;
  port.postMessage({ type: "progress" });
  port.postMessage({ type: "commit-gate-abort", reason: "The vault is closing" });
}

it("prepares an import in its thread and writes no block that the main part doesn't allow", async () => {
  const vault = await createTestVault();
  const { result, messages } = await runInThread(vault, { source: ONE_PAGE }, refuse);

  const steps = messages.filter(({ type }) => !["progress", "log-record", "writing"].includes(type));
  expect(steps.map((step) => ("stage" in step ? step.stage : step.type))).toEqual([
    "extraction",
    "transformation",
    "duplicate-resolution",
    "diff",
    "hierarchy",
    "parsing",
    "commit-gate-request",
  ]);
  expect(messages).toContainEqual(
    expect.objectContaining({ type: "progress", stage: "transformation", message: "Transformed 2 blocks" }),
  );
  expect(result.data).toMatchObject({
    success: false,
    error: { message: "The vault is closing", code: "CommitGateAbortedError" },
    memoryTelemetry: { snapshotCount: 12 },
  });
  expect(vault.client.db.get("SELECT COUNT(*) AS blocks FROM block")).toEqual({ blocks: 0 });
});

it("writes the import into the vault once the main part allows it", async () => {
  const vault = await createTestVault();
  const { result, messages } = await runInThread(vault, { source: ONE_PAGE }, (message, port) => {
    if (message.type === "commit-gate-request") port.postMessage({ type: "commit-gate-proceed" });
  });
  // Others wait only until the end of a transaction, of which each level has its own.
  const isWriting = messages.flatMap((message) => ("isWriting" in message ? message.isWriting : []));
  expect(isWriting.slice(-4)).toEqual([true, false, true, false]);
  expect(result.data).toMatchObject({
    success: true,
    eventSequence: 1,
    statistics: { datastore: { blockCount: 2 }, activity: { blocksAdded: 2 } },
  });
  const { db } = vault.client;
  expect(db.all("SELECT source_uid FROM block ORDER BY _id")).toEqual([
    { source_uid: "page" },
    { source_uid: "child" },
  ]);
  expect(db.all("SELECT guid, status FROM datastore")).toEqual([
    { guid: result.data.success && result.data.datastoreGuid, status: "active" },
  ]);
  // What it was to be repeated from is of no use any more.
  expect(db.all("SELECT value FROM datastore_metadata")).toEqual([{ value: PARSER_VERSION }]);
});

it("changes nothing of a datastore once its update is cancelled", async () => {
  const vault = await createTestVault();
  const first = await runImportTask(importTask(vault, { source: ONE_PAGE }));
  const datastoreId = first.data.success ? first.data.datastoreGuid : undefined;
  const source = { type: "data", data: { pages: [{ id: "page", title: "New" }] } } as const;
  const update = importTask(vault, { source, datastoreId });
  const commitRace = startCommitRace();
  expect(claimCancellation(commitRace)).toBe(true);
  const { data } = await runImportTask({ ...update, data: { ...update.data, commitRace } });
  expect(data).toMatchObject({ success: false, error: { code: "CANCELLED" } });
  expect(vault.client.db.all("SELECT content FROM block")).toEqual([
    { content: "Page" },
    { content: "Text" },
  ]);
});

it("writes nothing into an empty folder in whose place the vault's own was locked meanwhile", async () => {
  const vault = await createTestVault();
  const { result } = await runInThread(vault, { source: ONE_PAGE }, ({ type }, port) => {
    if (type !== "commit-gate-request") return;
    noteFolderMarked(vault.client.db);
    port.postMessage({ type: "commit-gate-proceed" });
  });
  expect(result.data).toMatchObject({
    error: { message: expect.stringContaining("connect or unlock it and try again") },
  });
  expect(existsSync(join(vault.folder, "datastores"))).toBe(false);
  expect(vault.client.db.get("SELECT COUNT(*) AS blocks FROM block")).toEqual({ blocks: 0 });
});

it("answers with the reason when no importer reads the source", async () => {
  const vault = await createTestVault();
  const { result, messages } = await runInThread(vault, { datasourceName: "unheard-of" });
  expect(result.data).toMatchObject({
    success: false,
    error: { message: "Unknown plugin: unheard-of", code: "PLUGIN_NOT_FOUND" },
  });
  expect(result.data).not.toHaveProperty("memoryTelemetry");
  expect(messages).toEqual([]);
  expect(result._workerLogs).toContainEqual(
    expect.objectContaining({ level: "error", message: "Import worker execution failed" }),
  );
});

it("removes what its plugin has unpacked, even when it fails", async () => {
  const vault = await createTestVault();
  const unpacked = join(vault.folder, "unpacked");
  mkdirSync(unpacked);
  const plugin = new TestPlugin();
  plugin.getTemporaryResourceDirs = async () => [unpacked, "", unpacked];
  vi.spyOn(V2PluginRegistry.prototype, "getPluginByDatasource").mockResolvedValue(plugin);
  onTestFinished(() => void vi.restoreAllMocks());
  const { data } = await runImportTask(importTask(vault));
  expect(data).toMatchObject({ success: false, error: { code: "DependencyValidationError" } });
  expect(existsSync(unpacked)).toBe(false);
});

it("tells the main part what ended the thread", async () => {
  const { port1, port2 } = new MessageChannel();
  const messages: ImportWorkerMessage[] = [];
  port1.on("message", (message) => messages.push(message));
  const script = fileURLToPath(new URL("testing/crashing-import.ts", import.meta.url));
  const thread = new Worker(script, { workerData: { port: port2 }, transferList: [port2] });
  await expect(new Promise((_, reject) => thread.once("error", reject))).rejects.toMatchObject({
    code: "EDISK",
  });
  await expect
    .poll(() => messages)
    .toMatchObject([
      { type: "log-batch", records: [{ message: "Before the crash" }] },
      { type: "crash-signal", lastStage: "diff", error: { code: "EDISK" } },
    ]);
  port1.close();
});
