import { expect, it, onTestFinished, vi } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { tempInfrastructure } from "../../database/testing/temp-infrastructure.ts";
import { userContext } from "../../database/testing/test-contexts.ts";
import { FakeRequestHub } from "../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { ActionRegistry } from "../action-registry/action-registry.ts";
import { testAction } from "../action-registry/testing/test-action.ts";
import { AgentSubSystem } from "./agent-subsystem.ts";
import { lockThreadScope } from "./memory/scope/lock-thread-scope.ts";
import { ThreadManager } from "./memory/threads/thread-manager.ts";

it("offers the actions of vaults, and asks the user where it must, until it ends", async () => {
  providePlatformShell({ requests: new FakeRequestHub() } as unknown as Shell);
  const registry = new ActionRegistry();
  DIContainer.getInstance().bind(ServiceTokens.ActionRegistry, registry, { type: "singleton" });
  onTestFinished(() => {
    providePlatformShell(undefined);
    DIContainer.getInstance().reset();
  });
  const agents = new AgentSubSystem(new CentralEventBus(), {
    dbInfra: tempInfrastructure(),
    contextService: { getActiveUserContext: async () => userContext() },
  });
  await agents.initialize();
  const ids = registry.discover().map(({ id }) => id);
  expect(ids.filter((id) => id.startsWith("vault."))).toEqual([
    ...[
      "vault.refineSearch",
      "vault.query.filter",
      "vault.query.count",
      "vault.get.byIds",
      "vault.get.byUri",
    ],
    ...["vault.getDocument", "vault.search.lexical", "vault.aggregate.temporal", "vault.aggregate.dimension"],
    ...["vault.cite", "vault.reparseBlocks", "vault.revertReparse"],
  ]);
  expect(ids).toEqual(expect.arrayContaining(["navigation.blockDetails", "block.hydrate.content"]));

  registry.register(testAction({ id: "note.delete", sideEffectClass: "destructive" }));
  const deletion = registry.invoke("note.delete", {}, userContext(), { surface: "in-app" });
  const manager = await agents.getHITLManager();
  const [question] = await vi.waitUntil(async () => {
    const pending = await manager.getPendingRequestsForActor("user-1");
    return pending.length > 0 && pending;
  });
  await agents.respondToConnectionHITL(question!.id, true);
  expect(await deletion).toMatchObject({ success: true });
  registry.deregister("note.delete");

  await agents.shutdown();
  expect(registry.discover()).toEqual([]);
  await expect(agents.getHITLManager()).rejects.toThrow("Nobody can be asked any more");
});

it("knows what the conversations with an agent are limited to, and forgets them with the agent", async () => {
  providePlatformShell({ requests: new FakeRequestHub() } as unknown as Shell);
  onTestFinished(() => providePlatformShell(undefined));
  const dbInfra = tempInfrastructure();
  const agents = new AgentSubSystem(new CentralEventBus(), {
    dbInfra,
    contextService: { getActiveUserContext: async () => userContext() },
  });
  const listThreads = () => agents.listThreadsByAgentForVault("vault-1", "project:vault-1:7", "active");
  expect(await listThreads()).toEqual([]);

  const threads = new ThreadManager(dbInfra.connectionManager.getConnection("memory.db"));
  const limited = await threads.create({ agentId: "project:vault-1:7", vaultId: "vault-1" });
  const unlimited = await threads.create({ agentId: "project:vault-1:7", vaultId: "" });
  await threads.create({ agentId: "archivist", vaultId: "vault-1" });
  await lockThreadScope(threads, limited.id, { datastoreIds: ["1"] });
  expect(await listThreads()).toMatchObject([
    { id: limited.id, scopeLock: { datastoreIds: ["1"] } },
    { id: unlimited.id, scopeLock: null },
  ]);
  await agents.deleteThreadsOfAgent("project:vault-1:7");
  expect(await listThreads()).toEqual([]);
  expect(await threads.count("vault-1")).toBe(1);
});
