/*
 * Checks through VectorAPI, on a LanceDB store in a temporary folder, which actors reach which
 * vaults and in which provider states calls are let through. Each test gets a new infrastructure
 * that is not ready yet, so a test that needs the store calls markReady itself. Permissions are
 * observed from outside, by trying operations and collecting those that succeed.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import {
  agentContext,
  appContext,
  pluginContext,
  userContext,
} from "../../database/testing/test-contexts.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { LanceDBProvider } from "./lancedb/lance-db-provider.ts";
import { VectorAPI } from "./vector-api.ts";
import { createVectorInfrastructure, type VectorInfrastructure } from "./vector-infrastructure.ts";

/**
 * Both ids are bare, while the contexts below carry the "vault-" prefix, so the tests also cover
 * the matching of the two forms.
 */
const OWN = "550e8400-e29b-41d4-a716-446655440000";
const FOREIGN = "660e8400-e29b-41d4-a716-446655440000";
const query = (vaultId: string) => ({ vaultId, embedding: [1, 0], nResults: 1 });
const record = { id: "a", embedding: [1, 0], metadata: { blockId: "a", vaultId: OWN } };

let infrastructure: VectorInfrastructure;

beforeEach(async () => {
  const provider = new LanceDBProvider({ rootPath: tempFolder() });
  infrastructure = createVectorInfrastructure({ provider, eventBus: new CentralEventBus() });
});

/**
 * In the order of the attempts below, because the lists are compared with their order.
 */
const everything = ["read", "write", "delete", "ensure", "drop"];

describe("An actor", () => {
  // Each row gives the actor, its context, and what it may do in its own vault and in a foreign
  // one.
  it.each([
    ["the application", appContext(), everything, everything],
    ["a user", userContext(`vault-${OWN}`), everything, []],
    ["a trusted agent", agentContext("trusted", `vault-${OWN}`), ["read"], []],
    ["a sandboxed agent", agentContext("sandboxed", `vault-${OWN}`), [], []],
    ["a plugin", pluginContext(), [], []],
  ])("reaches as %s what it may, and nothing else", async (_who, context, inOwn, inForeign) => {
    infrastructure.markReady();
    const api = new VectorAPI(context, infrastructure);
    const allowedIn = async (vaultId: string) => {
      // These are functions so that nothing runs before the loop awaits it, one after the other.
      // The read comes before the first write, so it meets a collection that doesn't exist yet and
      // must still succeed.
      const attempts = {
        read: () => api.query("blocks", query(vaultId)),
        write: () => api.upsert("blocks", vaultId, [record]),
        delete: () => api.delete("blocks", vaultId, ["a"]),
        ensure: () => api.ensureCollection("resources", vaultId),
        drop: () => api.deleteCollection("resources", vaultId),
      };
      const allowed: string[] = [];
      for (const [name, attempt] of Object.entries(attempts)) {
        try {
          await attempt();
          allowed.push(name);
        } catch (error) {
          // Any other error fails the test, so a broken operation can't pass for a denied one.
          expect(error).toMatchObject({ code: "PERMISSION_DENIED", contextType: context.type });
        }
      }
      return allowed;
    };
    expect(await allowedIn(OWN)).toEqual(inOwn);
    expect(await allowedIn(FOREIGN)).toEqual(inForeign);
  });

  it("sees only the collections of its vaults", async () => {
    infrastructure.markReady();
    const app = new VectorAPI(appContext(), infrastructure);
    // The foreign vault really has a collection, so the empty answer below comes from the
    // permission and not from a lack of data.
    for (const vaultId of [OWN, FOREIGN]) await app.upsert("blocks", vaultId, [record]);
    await app.upsert("annotations", OWN, [record]);
    const user = new VectorAPI(userContext(`vault-${OWN}`), infrastructure);
    const names = async (vaultId?: string) => (await user.listCollections(vaultId)).map(({ name }) => name);
    expect(await names(`vault-${OWN}`)).toEqual([`v-${OWN}-blocks`, `v-${OWN}-annotations`]);
    expect(await names(FOREIGN)).toEqual([]);
    // Sorted, because the order in which the provider lists collections isn't part of what is
    // tested. With a vault given, the order is that of the collection types.
    expect((await names()).sort()).toEqual([`v-${OWN}-annotations`, `v-${OWN}-blocks`]);
  });
});

it("works only between the start and the end", async () => {
  const api = new VectorAPI(appContext(), infrastructure);
  // The state is asserted before the name is resolved, so even this odd vault id meets the error
  // about the state.
  await expect(api.query("blocks", query("no vault"))).rejects.toMatchObject({
    code: "PROVIDER_UNAVAILABLE",
    message: "Vector provider is uninitialized",
  });
  infrastructure.markReady();
  await expect(api.getProviderStatus().health).resolves.toMatchObject({ healthy: true });
  infrastructure.shutdown();
  expect(api.getProviderStatus()).toEqual({ state: "shutdown", health: null });
  await expect(api.listCollections()).rejects.toThrow("Vector provider is shutdown");
});
