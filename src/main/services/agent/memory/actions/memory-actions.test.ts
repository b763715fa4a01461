import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import type { Shell } from "../../../../../shell/api/shell.ts";
import { providePlatformShell } from "../../../../core/platform/platform-shell.ts";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import { tempFolder } from "../../../../database/testing/temp-infrastructure.ts";
import { agentContext, userContext } from "../../../../database/testing/test-contexts.ts";
import { ActionRegistry } from "../../../action-registry/action-registry.ts";
import { provideUserData } from "../../testing/provide-user-data.ts";
import { createActionRegistryTools } from "../../tools/bridge/create-action-registry-tools.ts";
import { MemoryManager } from "../memory-manager.ts";
import { DurableMemoryStore } from "../records/durable-memory-store.ts";
import { createMemoryCopyActions } from "./create-memory-copy-actions.ts";
import { createMemoryRecordActions } from "./create-memory-record-actions.ts";

async function offerActions() {
  const { connection } = await applicationDatabase("memory");
  const registry = new ActionRegistry();
  registry.setHITLAdapter({ requestApproval: async () => ({ status: "approved" }) });
  const forgetLost = vi.fn(async () => {});
  const overwriteDeletedTexts = vi.fn(async () => {});
  const actions = [
    ...createMemoryRecordActions(async () => new DurableMemoryStore(connection), overwriteDeletedTexts),
    ...createMemoryCopyActions(async () => new MemoryManager(connection), forgetLost),
  ];
  for (const action of actions) registry.register(action);
  const invoke = async (id: string, input: object = {}, vaultId = "vault-1") => {
    const result = await registry.invoke(id, input, userContext(vaultId), { surface: "in-app" });
    if (!result.success) throw new Error(result.error.message);
    return result.data as never;
  };
  const threads = new MemoryManager(connection).getSharedMemory().threadManager;
  return { invoke, registry, overwriteDeletedTexts, threads, forgetLost };
}

it("remembers facts of a vault until they are to be forgotten", async () => {
  const { invoke, overwriteDeletedTexts } = await offerActions();
  const fact = { category: "preference", content: "Likes short answers" };
  const { recordId } = await invoke("memory.remember", fact);
  expect(await invoke("memory.remember", fact)).toEqual({ recordId });
  expect(await invoke("memory.list", { category: "preference" })).toEqual({ facts: [{ ...fact, recordId }] });
  expect(await invoke("memory.list", {}, "vault-2")).toEqual({ facts: [] });
  await expect(invoke("memory.forget", { recordId }, "vault-2")).rejects.toThrow("no such fact");
  expect(overwriteDeletedTexts).not.toHaveBeenCalled();
  expect(await invoke("memory.forget", { recordId })).toEqual({ wasKnown: true });
  expect(overwriteDeletedTexts).toHaveBeenCalledOnce();
  expect(await invoke("memory.list")).toEqual({ facts: [] });
});

it("leaves whole conversations to the user, and facts to who may read all of the vault", async () => {
  const { registry } = await offerActions();
  const ofAgents = createActionRegistryTools(registry, agentContext("trusted", "vault-1"));
  expect(Object.keys(ofAgents)).toEqual(["memory_remember", "memory_list", "memory_forget"]);
  expect(registry.discover({ surfaces: ["mcp"] })).toEqual([]);

  // A fact can come from anywhere in the vault.
  const ofOneDatastore = agentContext("trusted", "vault-1");
  ofOneDatastore.updatePath("capabilities", "data", "datastoreScope", {
    source: "request",
    vaultId: "vault-1",
    datastoreIds: ["7"],
    lockSource: "request",
  });
  const facts = await registry.invoke("memory.list", {}, ofOneDatastore, { surface: "in-app" });
  expect(facts).toMatchObject({ success: false, gate: "vault-scope" });
});

it("has the user keep conversations and bring them back", async () => {
  const path = join(tempFolder(), "conversations.json");
  const save = async () => ({ canceled: false, filePath: path });
  const open = async () => ({ canceled: false, filePaths: [path] });
  provideUserData();
  providePlatformShell({ dialogs: { save, open } } as unknown as Shell);
  onTestFinished(() => providePlatformShell(undefined));

  const { invoke, threads, forgetLost } = await offerActions();
  await threads.create({ agentId: "system-default", vaultId: "vault-1", title: "Plans" });
  const { id } = await invoke("memory.snapshot.create", { name: "Monday" });
  expect(await invoke("memory.export")).toEqual({ threadCount: 1, messageCount: 0 });
  expect(await invoke("memory.import")).toEqual({ success: true, threadsImported: 1 });
  expect(await threads.count("vault-1")).toBe(2);

  await invoke("memory.snapshot.restore", { snapshotId: id });
  expect(await threads.count("vault-1")).toBe(1);
  await invoke("memory.snapshot.delete", { snapshotId: id });
  expect(forgetLost).toHaveBeenCalledTimes(1);
  expect(await invoke("memory.snapshot.list")).toMatchObject({ snapshots: [{ threadCount: 2 }] });
});
