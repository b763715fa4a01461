/*
 * Runs the context service against a temporary actors database and checks which vaults each kind
 * of actor ends up with. Each test builds its own service, adds users and vaults row by row, and
 * then asks for contexts. Rows added after the service was built still count, because the service
 * queries anew on each request.
 */
import { expect, it } from "vitest";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { addUser, addVault, tempActorsDatabase } from "../testing/temp-actors-database.ts";
import { ExecutionContextService } from "./execution-context-service.ts";
import { InMemoryContextPersistence } from "./in-memory-context-persistence.ts";

async function newService() {
  const api = await tempActorsDatabase();
  const service = new ExecutionContextService({
    database: api.infra,
    persistence: new InMemoryContextPersistence(),
    eventBus: new CentralEventBus(),
    appContext: api.context,
  });
  return { api, service };
}

it("acts for the active user, in an own vault only", async () => {
  const { api, service } = await newService();
  // Has to run before the first addUser, while the table holds no active user.
  await expect(service.getActiveUserContext()).rejects.toThrow("No active user found in actors.db.");
  addUser(api, "user-1");
  addUser(api, "user-2", true);
  // The ids are added out of order on purpose: vault-3 comes first in the result because rows are
  // sorted by insertion, not by id.
  addVault(api, "vault-3", "user-2");
  addVault(api, "vault-1", "user-1");
  addVault(api, "vault-2", "user-2");

  const context = await service.getActiveUserContext();
  expect(context.actorId).toBe("user-2");
  expect(context.vaults).toEqual([
    {
      id: "vault-3",
      name: "vault-3",
      path: "/vaults/vault-3",
      ownerId: "user-2",
      createdAt: 1,
      updatedAt: 1,
    },
    expect.objectContaining({ id: "vault-2" }),
  ]);
  expect(context.activeVault?.id).toBe("vault-3");
  expect((await service.getActiveUserContext("vault-2")).activeVault?.id).toBe("vault-2");
  // vault-1 belongs to user-1, so user-2 falls back to the first own vault.
  expect((await service.getActiveUserContext("vault-1")).activeVault?.id).toBe("vault-3");

  expect((await service.getUserContext("user-1")).activeVault?.id).toBe("vault-1");
  await expect(service.getUserContext("user-9")).rejects.toThrow("User not found: user-9");
});

it("gives agents and plugins what their owner has", async () => {
  const { api, service } = await newService();
  addUser(api, "user-1", true);
  addVault(api, "vault-1", "user-1");

  // vault-9 is not among the owner's vaults. An agent then gets no active vault, where a user
  // would get the first one.
  const agent = await service.getAgentContext("agent-1", "Helper", "trusted", "user-1", "vault-9");
  expect(agent.agent).toMatchObject({ parentUserId: "user-1", trustLevel: "trusted" });
  expect(agent.vaults).toHaveLength(1);
  expect(agent.activeVault).toBeUndefined();

  const readable = async (allowedPaths?: string[]) =>
    (await service.getPluginContext("mail", "Mail", "2.0.0", "user-1", allowedPaths)).capabilities.filesystem
      .permissions.readable;
  // No list means the owner's vaults, while an empty list stays empty and grants nothing.
  expect(await readable()).toEqual(["vault://vault-1"]);
  expect(await readable([])).toEqual([]);
});
