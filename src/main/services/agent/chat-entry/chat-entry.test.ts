import { afterAll, beforeAll, expect, it, vi } from "vitest";
import type { StreamChatRequest } from "../../../../../shared/agent/stream-chat.ts";
import { DIContainer } from "../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { toProjectAgentId } from "../../../database/context/project-agent-id.ts";
import { userContext } from "../../../database/testing/test-contexts.ts";
import { closeVault } from "../../../database/vault/upgrade/closed-vaults.ts";
import { startProjects, VAULT } from "../../projects/testing/start-projects.ts";
import { bindServices } from "../../testing/bind-services.ts";
import { AgentRegistry } from "../agents/agent-registry.ts";
import { ThreadAuthority } from "../engine/thread-authority.ts";
import { openMemoryDatabase } from "../memory/open-memory-database.ts";
import { readScopeLock } from "../memory/scope/thread-scope-lock.ts";
import { ThreadManager } from "../memory/threads/thread-manager.ts";
import { createTestProviders, TEST_KEYS } from "../testing/create-test-providers.ts";
import { ModelServices } from "../testing/model-services.ts";
import { ChatEntry } from "./chat-entry.ts";

let services: ModelServices;

beforeAll(async () => {
  services = await ModelServices.start();
});
afterAll(() => services.close());

async function start(isStorageOpen = true) {
  const projects = await startProjects();
  const container = DIContainer.getInstance();
  bindServices({
    ProjectSubsystem: projects.subsystem,
    VaultSubsystem: { resolveActiveVaultId: async () => VAULT },
  });
  const dbInfra = container.resolve(ServiceTokens.DatabaseInfra);
  const threads = new ThreadManager(await openMemoryDatabase(dbInfra, projects.eventBus));
  const bindings = new ThreadAuthority({
    threadManager: threads,
    registry: { getAgentConfig: () => undefined },
    storage: projects.agentStorage,
  });
  const providers = createTestProviders(services, {
    keys: { "api-token:openai": TEST_KEYS["api-token:openai"]! },
    isSecureStorageOpen: () => isStorageOpen,
  });
  const registry = new AgentRegistry({ providers, storage: projects.agentStorage });
  await registry.initialize();
  const submitChat = vi.fn(async (_request: StreamChatRequest, _asker?: object) => "run-1");
  const entry = new ChatEntry({
    registry,
    threads,
    contextService: { getActiveUserContext: async () => userContext(VAULT) },
    engine: {
      requireThreadAgentBinding: (id) => bindings.requireThreadAgentBinding(id),
      resolveAgentProjectId: (id, vaultId) => bindings.resolveAgentProjectId(id, vaultId),
      createThread: ({ agentId = "", vaultId }) => threads.create({ agentId, vaultId }),
      deleteThreads: async ([id]) => threads.deleteWithContent(id!),
      updateThread: ({ threadId, model }) => threads.updateMetadata(threadId, { _model: model }),
      submitChat,
    },
  });
  return {
    ...projects,
    entry,
    conversations: threads,
    submitChat,
    databasePath: dbInfra.connectionManager.getDatabasePath(`${VAULT}.db`),
    /** What the run may read, or why there is none. */
    async say(
      threadId: string | undefined,
      scopeParams?: StreamChatRequest["scopeParams"],
      agentId?: string,
    ) {
      try {
        await entry.streamChat({ prompt: "Hi", threadId, scopeParams, agentId });
        return submitChat.mock.lastCall?.[0].scopeParams;
      } catch (error) {
        return (error as Error).message;
      }
    },
  };
}

it("begins a conversation in the user's vault, which its first message limits, and keeps to that", async () => {
  const { conversations, entry, say, submitChat } = await start();
  const first = { prompt: "Hi", vaultId: "", scopeParams: { datastoreIds: ["b", "a", "a"] } };
  const { threadId, executionId } = await entry.streamChat(first);
  expect(executionId).toBe("run-1");
  expect(submitChat.mock.lastCall).toMatchObject([
    { prompt: "Hi", threadId, vaultId: VAULT, scopeParams: { datastoreIds: ["a", "b"] } },
    { actorId: "user-1", actorType: "user" },
  ]);
  const { updatedAt } = (await conversations.get(threadId))!;
  expect(await say(threadId, {})).toEqual({ datastoreIds: ["a", "b"] });
  expect((await conversations.get(threadId))?.updatedAt).toBe(updatedAt);

  expect(
    await say(threadId, { datastoreIds: ["a"], timeRange: { start: 100, end: 200 }, mode: "brief" }),
  ).toEqual({ datastoreIds: ["a"], timeRange: { start: 100, end: 200, field: "ctime" }, mode: "brief" });
  expect(await say(threadId, { datastoreIds: ["a", "b"], timeRange: { start: 50, end: 150 } })).toBe(
    `Scope widening not allowed on thread ${threadId}: Scope widening rejected on: datastoreIds, timeRange`,
  );
});

it("an agent of a project reads what its rules cover, and nothing else that is asked for", async () => {
  const { addDatastore, addProject, conversations, say, service, vault } = await start();
  const projectId = await addProject();
  const agentId = toProjectAgentId(VAULT, projectId);
  const letters = addDatastore("Letters");
  const datasource = vault.get<{ id: number }>(
    "SELECT datasource AS id FROM datastore WHERE _id = ?",
    letters,
  )!.id;
  const rule = {
    projectId,
    ruleType: "datasource",
    action: "include",
    targetId: String(datasource),
  } as const;
  expect(await service.addScopeRule(VAULT, rule)).toMatchObject({ success: true });

  const scope = await say(undefined, { projectId: "99", datastoreIds: ["98"] }, agentId);
  expect(scope).toMatchObject({ projectId: String(projectId) });
  const [{ id: threadId, metadata } = { id: "", metadata: {} }] = await conversations.list(VAULT);
  const { datastoreIds: covered } = readScopeLock(metadata)!;
  expect(covered).toContain(String(letters));
  expect(covered).not.toContain("98");

  const later = addDatastore("More letters", [], datasource);
  const datastoreIds = [...covered!, String(later)];
  expect(await say(threadId, undefined, "somebody-else")).toMatchObject({ datastoreIds });
  const { datasource: other } = vault.get<{ datasource: number }>(
    "SELECT datasource FROM datastore WHERE _id = ?",
    addDatastore("Diary"),
  )!;
  vault.run("UPDATE datastore SET datasource = ? WHERE _id = ?", other, letters);
  expect(await say(threadId)).toEqual({
    projectId: String(projectId),
    datastoreIds: datastoreIds.filter((id) => id !== String(letters)),
  });
  const elsewhere = `project:elsewhere:${projectId}`;
  expect(await say(undefined, {}, elsewhere)).toBe(
    `Project agent ${elsewhere} is not valid for vault ${VAULT}`,
  );
  await conversations.updateMetadata(threadId, ({ scopeLock }) => ({
    scopeLock: { ...(scopeLock as object), projectId: "77" },
  }));
  expect(await say(threadId)).toBe(
    `Project scope lock mismatch: thread locked to project 77, agent bound to project ${projectId}`,
  );
});

it("queues nothing, and begins no conversation, for a message that can't be answered", async () => {
  const { conversations, databasePath, say, submitChat } = await start();
  expect(await say("gone")).toContain("Thread not found");
  const orphan = await conversations.create({ agentId: "deleted", vaultId: VAULT });
  expect(await say(orphan.id)).toContain("Agent referenced by thread no longer exists");
  const foreign = await conversations.create({ agentId: "archivist", vaultId: "vault-2" });
  expect(await say(foreign.id)).toContain("not in the active vault");
  submitChat.mockRejectedValueOnce(new Error("The disk is full"));
  expect(await say(undefined)).toBe("The disk is full");
  expect(submitChat).toHaveBeenCalledTimes(1);
  closeVault(databasePath, { code: "MIGRATION_FAILED", message: "no such column" });
  expect(await say(undefined)).toContain("stays closed");
  expect(await conversations.count(VAULT)).toBe(1);
});

it("takes no message whose model has its key locked away, but those for other models", async () => {
  const { conversations, entry, say, submitChat } = await start(false);
  expect(await say(undefined)).toBe(
    "Provider openai requires secure storage preparation before chat streaming",
  );
  expect(await conversations.count(VAULT)).toBe(0);

  const { threadId } = await entry.streamChat({ prompt: "Hi", modelId: "qwen3-8b" });
  await conversations.updateMetadata(threadId, { _model: "local-server/qwen3-8b" });
  await entry.streamChat({ prompt: "Go on", threadId });
  expect(submitChat.mock.lastCall?.[0]).toMatchObject({ threadId, modelId: "local-server/qwen3-8b" });
});
