import { existsSync } from "node:fs";
import { expect, it, vi } from "vitest";
import { VaultEventType } from "../../../../shared/channels/vault.ts";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import { testAction } from "../action-registry/testing/test-action.ts";
import { VAULT } from "../projects/testing/start-projects.ts";
import { bindServices } from "../testing/bind-services.ts";
import { AgentStorage } from "./agents/agent-storage.ts";
import { FormerConversations } from "./forgetting/former-conversations.ts";
import { lockThreadScope } from "./memory/scope/lock-thread-scope.ts";
import { provideUserData } from "./testing/provide-user-data.ts";
import { startAgents } from "./testing/start-agents.ts";
import { AgentWorkspaces } from "./workspace/agent-workspaces.ts";

const OWN_DOMAINS = ["agent", "navigation", "block", "attach", "fs", "memory", "vault"];

it("offers the actions of vaults and the assistant, and asks the user where it must, until it ends", async () => {
  const { actions, agents, user } = await startAgents();
  const listOwn = () =>
    actions
      .discover()
      .filter(({ domain }) => OWN_DOMAINS.includes(domain))
      .map(({ id }) => id);
  expect(listOwn()).toEqual(
    expect.arrayContaining([
      "vault.refineSearch",
      "vault.query.filter",
      "vault.query.count",
      "vault.get.byIds",
      "vault.get.byUri",
      "vault.search.lexical",
      "vault.aggregate.temporal",
      "vault.aggregate.dimension",
      "vault.cite",
      "vault.reparseBlocks",
      "vault.revertReparse",
      "navigation.blockDetails",
      "block.hydrate.content",
      "agent.streamChat",
      "agent.executeWorkflow",
      "agent.cancelExecution",
      "agent.clearMemory",
      "agent.createThread",
      "agent.context.compact",
      "agent.threadArtifacts.list",
    ]),
  );

  actions.register(testAction({ id: "note.delete", sideEffectClass: "destructive" }));
  const deletion = actions.invoke("note.delete", {}, user, { surface: "in-app" });
  const manager = await agents.getHITLManager();
  const [question] = await vi.waitUntil(async () => {
    const pending = await manager.getPendingRequestsForActor("user-1");
    return pending.length > 0 && pending;
  });
  await agents.respondToConnectionHITL(question!.id, true);
  expect(await deletion).toMatchObject({ success: true });

  await agents.shutdown();
  expect(listOwn()).toEqual([]);
  await expect(agents.getHITLManager()).rejects.toThrow("Nobody can be asked any more");
});

it("knows what the conversations with an agent are limited to, and forgets them with the agent", async () => {
  const { agents } = await startAgents();
  const agentId = "project:vault-1:7";
  const listThreads = () => agents.listThreadsByAgentForVault("vault-1", agentId, "active");
  expect(await listThreads()).toEqual([]);

  const threads = await agents.engine.openThreads();
  const limited = await threads.create({ agentId, vaultId: "vault-1" });
  const unlimited = await threads.create({ agentId, vaultId: "" });
  await threads.create({ agentId: "archivist", vaultId: "vault-1" });
  await lockThreadScope(threads, limited.id, { datastoreIds: ["1"] });
  expect(await listThreads()).toMatchObject([
    { id: limited.id, scopeLock: { datastoreIds: ["1"] } },
    { id: unlimited.id, scopeLock: null },
  ]);
  provideUserData();
  await agents.deleteThreadsOfAgent(agentId);
  expect(await listThreads()).toEqual([]);
  expect(await threads.count("vault-1")).toBe(1);
});

it("forgets what was said about a vault when its records are deleted", async () => {
  const { agents, eventBus } = await startAgents();
  provideUserData();
  const threads = await agents.engine.openThreads();
  for (const vaultId of ["kept", "gone", "removed"]) await threads.create({ agentId: "ada", vaultId });
  const end = (vaultId: string, areRecordsDeleted: boolean) =>
    eventBus.publish(
      createBusEvent({
        type: VaultEventType.VAULT_DELETED,
        category: "SYSTEM",
        severity: "info",
        data: { vaultId, areRecordsDeleted },
      }),
    );
  end("removed", false);
  end("gone", true);
  await vi.waitFor(async () => expect(await threads.count("gone")).toBe(0));
  expect([await threads.count("kept"), await threads.count("removed")]).toEqual([1, 1]);
});

it("forgets a vault in whose deletion the application ended, with its own agents and their files", async () => {
  const { agents, dbInfra, eventBus } = await startAgents();
  provideUserData();
  const storage = new AgentStorage(createSystemDatabaseAPI());
  const threads = await agents.engine.openThreads();
  const workspaces = await new AgentWorkspaces({ dbInfra, eventBus }).open();
  const folders: string[] = [];
  for (const vaultId of ["kept", "gone"]) {
    await threads.create({ agentId: "ada", vaultId });
    for (const projectId of ["1", "2"]) {
      const scope = { vaultId, projectId, scopeLockHash: "scope" };
      folders.push((await workspaces.ensureProjectWorkspace(scope)).rootPath);
    }
    await workspaces.abandonProject({ vaultId, projectId: "2" });
    const id = `project:${vaultId}:1`;
    const row = await storage.insertProjectAgent({ id, name: "Moving", vaultId, projectId: 1 });
    await storage.createAgent({ ...row, id: `project:${vaultId}:2`, project_id: null, vault_id: null });
  }
  const forgetDeletedVaults = (forget: (vaultId: string) => Promise<void>) => forget("gone");
  const vaults = { resolveActiveVaultId: async () => VAULT, forgetDeletedVaults };
  bindServices({ VaultSubsystem: vaults });
  await agents.resume();
  expect([await threads.count("kept"), await threads.count("gone")]).toEqual([1, 0]);
  const left = await storage.listAgentsWithProjectBinding();
  expect(left.map(({ id }) => id).sort()).toEqual(["project:kept:1", "project:kept:2"]);
  expect(folders.map((folder) => existsSync(folder))).toEqual([true, true, false, false]);
});

it("begins no more of what it tidies up once the application ends", async () => {
  const { agents } = await startAgents();
  const { promise: isForgotten, resolve: forget } = Promise.withResolvers<void>();
  bindServices({ VaultSubsystem: { forgetDeletedVaults: () => isForgotten } });
  const eraseLeftovers = vi.spyOn(FormerConversations.prototype, "eraseLeftovers");
  const resuming = agents.resume();
  await agents.shutdown();
  forget();
  await resuming;
  expect(eraseLeftovers).not.toHaveBeenCalled();
});

it("finds the conversations that go on outside the application", async () => {
  const { agents } = await startAgents();
  const { agentId, vaultId } = (await agents.getOrCreateConnectionAgent())!;
  expect(vaultId).toBe(VAULT);
  const find = () => agents.findThreadBySessionKey(vaultId, agentId, "chat 7");
  const metadata = { sessionKey: "chat 7" };
  const { id } = await agents.createThread({ title: "Ada", metadata, agentId, vaultId });
  expect(await find()).toBe(id);
  await agents.archiveThread(id);
  expect(await find()).toBeUndefined();
});
