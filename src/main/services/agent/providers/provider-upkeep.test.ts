/*
 * Checks that the providers follow keys, secure storage, flags and the local server, and that a
 * key typed into a chat is stored or refused. Real ProviderUpkeep and AgentRegistry objects run
 * against model services that are started once for all tests. The record of keys plays the store:
 * the helpers change it first and then call the handlers that the upkeep has subscribed, because
 * those read the keys again.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import { type SecretEventData, SecretEventType } from "../../../../../shared/channels/secrets.ts";
import { AgentRegistry } from "../agents/agent-registry.ts";
import { createTestProviders } from "../testing/create-test-providers.ts";
import { ModelServices } from "../testing/model-services.ts";
import { handleHITLCredentialResponse } from "./handle-hitl-credential-response.ts";
import { ProviderUpkeep } from "./provider-upkeep.ts";

let services: ModelServices;
let keys: Record<string, string>;
let upkeep: ProviderUpkeep;
const announceStatus = vi.fn();
const createHost = vi.fn();
const handlers = new Map<string, (data: SecretEventData) => Promise<unknown>>();

beforeAll(async () => {
  services = await ModelServices.start();
});
afterAll(() => services.close());
beforeEach(() => {
  vi.clearAllMocks();
  // A new record for each test. createHost reads the variable only when it is called, so the host
  // gets this record, and later changes to it reach the providers.
  keys = {};
  // Set again before each test, since several tests put their own implementation in its place.
  createHost.mockImplementation(
    async () => new AgentRegistry({ providers: createTestProviders(services, { keys, environment: {} }) }),
  );
  upkeep = new ProviderUpkeep({ createHost, announceStatus });
  // Each new upkeep overwrites the handlers of the one before, so events reach only the upkeep
  // under test.
  upkeep.subscribeToSecretEvents((eventType, handler) => handlers.set(eventType, handler));
});

async function store(scope: string, key: string) {
  keys[scope] = key;
  // Waits until the handler is through, so that the test can check the outcome right after.
  await tell(SecretEventType.STORED, scope);
}

async function remove(scope: string) {
  delete keys[scope];
  await tell(SecretEventType.DELETED, scope);
}

async function tell(eventType: string, scope: string) {
  await handlers.get(eventType)?.({ scope, service: "", type: "api-token", timestamp: 1 });
}

describe("The providers", () => {
  it("follow the user's keys", async () => {
    // A function, because a set-up swaps the registry and a map fetched earlier would go stale.
    const providerIds = () => [...(upkeep.getProviderManager()?.getAllProviders().keys() ?? [])];
    await store("api-token:gemini", "google-1");
    await store("api-token:xai", "xai-1");
    // The scope says gemini while the provider is registered as google, so the names have to be
    // translated on the way.
    expect(providerIds()).toEqual(["google", "xai"]);
    await remove("api-token:gemini");
    expect(providerIds()).toEqual(["xai"]);
    expect(announceStatus).toHaveBeenLastCalledWith({ isDegraded: false });
    // The last provider goes without a new set-up, and the announced status has to show it
    // nonetheless.
    await remove("api-token:xai");
    expect(announceStatus).toHaveBeenLastCalledWith({ isDegraded: true });
    await store("api-token:openai", "sk-1");
    expect(announceStatus).toHaveBeenLastCalledWith({ isDegraded: false });
  });

  it("of stored keys are there as soon as the user has opened the secure storage", async () => {
    let isOpen = false;
    keys["api-token:openai"] = "sk-1";
    // The storage is asked through a function, so changing isOpen further down takes effect
    // without a new host.
    const parts = { keys, environment: {}, isSecureStorageOpen: () => isOpen };
    createHost.mockImplementation(
      async () => new AgentRegistry({ providers: createTestProviders(services, parts) }),
    );
    const opening = Promise.withResolvers<void>();
    // Not awaited yet: it ends only after the opening that the test triggers below.
    const followed = upkeep.followSecureStorage(opening.promise);
    await upkeep.wakeProviders();
    // A stored key that is still locked doesn't count as having no provider, although its model
    // can't be used yet.
    expect(announceStatus).toHaveBeenLastCalledWith({ isDegraded: false });
    expect(upkeep.getProviderManager()?.isModelAvailable("gpt-5.5")).toBe(false);
    isOpen = true;
    opening.resolve();
    await followed;
    expect(upkeep.getProviderManager()?.isModelAvailable("gpt-5.5")).toBe(true);
    // Once for waking and once for the opening.
    expect(announceStatus).toHaveBeenCalledTimes(2);
  });

  it("are not even loaded for other secrets, nor for keys that go", async () => {
    await store("api-token:telegram", "1");
    expect(announceStatus).not.toHaveBeenCalled();
    await remove("api-token:openai");
    // Announced although no host exists; without one the status counts as not degraded.
    expect(announceStatus).toHaveBeenCalledWith({ isDegraded: false });
    expect(createHost).not.toHaveBeenCalled();
  });

  it("are set up for whoever wants models, and anew when the model inside the application is switched", async () => {
    createHost.mockRejectedValueOnce(new Error("broken"));
    await upkeep.wakeProviders();
    keys["api-token:xai"] = "xai-1";
    // The failed attempt must not count as set up, or this second call would do nothing. It
    // announced nothing either, hence the single call expected below.
    await upkeep.wakeProviders();
    expect(upkeep.getProviderManager()?.hasProvider("xai")).toBe(true);
    await upkeep.followFlag("embedding-enabled");
    expect(announceStatus).toHaveBeenCalledTimes(1);
    await upkeep.followFlag("local-gemma-enabled");
    expect(announceStatus).toHaveBeenCalledTimes(2);
  });

  it("are tried again after they could not be loaded", async () => {
    createHost.mockRejectedValueOnce(new Error("broken"));
    // The failure arrives as false, not as a rejection, and the failed loading must be forgotten
    // for the next call to succeed.
    expect(await upkeep.refreshProviders("test")).toBe(false);
    keys["api-token:openai"] = "sk-1";
    expect(await upkeep.refreshProviders("test")).toBe(true);
  });
});

it("The local server's models are asked for anew", async () => {
  createHost.mockRejectedValueOnce(new Error("broken"));
  expect(await upkeep.refreshLocalServer()).toMatchObject({
    success: false,
    error: "Provider manager is not ready",
  });
  // No environment is given here, and yet the test providers find the services' local server, as
  // the expected address shows.
  createHost.mockImplementation(async () => new AgentRegistry({ providers: createTestProviders(services) }));
  expect(await upkeep.refreshLocalServer()).toEqual({
    success: true,
    configured: true,
    reachable: true,
    modelIds: ["qwen3-8b"],
    baseUrl: services.baseUrls.local,
    providerId: "lm-studio",
  });
});

it("A model server that is started later can answer at once", async () => {
  await using later = await ModelServices.start();
  // The server answers but has no model. That must count as degraded, just like a server that is
  // down.
  later.localModels = [];
  const parts = { keys, environment: { LOCAL_SERVER_BASE_URL: later.baseUrls.local } };
  createHost.mockImplementation(
    async () => new AgentRegistry({ providers: createTestProviders(services, parts) }),
  );
  await upkeep.wakeProviders();
  expect(await upkeep.isDegraded()).toBe(true);
  later.localModels = [{ id: "qwen3-8b" }];
  // Asking is enough: isDegraded looks at the server again when there was no model before, so the
  // test calls no refresh itself.
  expect(await upkeep.isDegraded()).toBe(false);
  expect(upkeep.getProviderManager()?.isModelAvailable("qwen3-8b")).toBe(true);
});

describe("A key typed where the assistant asked for one", () => {
  const saveSecret = vi.fn();
  // The provider's name lies deep inside the request's error details, and the handler has to dig
  // it out from there.
  const asked = (providerType: string) => ({
    metadata: {
      errorNotification: { requiresConfigChange: true, technicalDetails: { metadata: { providerType } } },
    },
  });
  const answer = (request: unknown, data: object) =>
    handleHITLCredentialResponse(request, { data }, () => ({ saveSecret }));

  it("is stored under its provider's name", async () => {
    await answer(asked("Google"), { inputValue: " google-1 ", userInitiated: true });
    // Besides the scope, this checks that the spaces around the typed key are gone.
    expect(saveSecret).toHaveBeenCalledWith("api-token:gemini", "google-1");
  });

  it("is no matter of other answers", async () => {
    await answer({ metadata: { actionId: "block.delete" } }, { inputValue: "yes", userInitiated: true });
    expect(saveSecret).not.toHaveBeenCalled();
  });

  // In each row: the reason for the test's title, the provider type, the answer's data and a part
  // of the expected message. Each row lacks just one thing that storing needs.
  it.each([
    ["nobody typed it", "openai", { inputValue: "sk-1" }, "requires a user-initiated action"],
    ["there is none", "openai", { userInitiated: true }, "There was no API key to store"],
    [
      "nobody knows whose it is",
      "any",
      { inputValue: "sk-1", userInitiated: true },
      "not clear whose API key",
    ],
  ])("is refused when %s", async (_case, providerType, data, message) => {
    await expect(answer(asked(providerType), data)).rejects.toThrow(message);
    expect(saveSecret).not.toHaveBeenCalled();
  });

  it("is not said to be stored when it is not", async () => {
    // Fails for one call only, so later calls of the shared mock are not affected.
    saveSecret.mockImplementationOnce(() => {
      throw new Error("locked");
    });
    const storing = answer(asked("xai"), { inputValue: "xai-1", userInitiated: true });
    await expect(storing).rejects.toThrow("could not be stored");
  });
});
