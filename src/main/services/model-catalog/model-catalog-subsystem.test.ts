/*
 * Drives the subsystem from outside, with requests through a hub and events on the bus, over a
 * temporary database. Starting it a second time plays a restart: the hub and the secure storage
 * are new, while the database stays. Each announced update is noted by its reason, and the tests
 * check those reasons in order, because they tell a plain refresh from one after a change of keys
 * or providers. The global fetch is replaced, so no provider is really asked.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { AgentStatusEventType } from "../../../../shared/agent/agent-status-event-type.ts";
import { ExternalAgentEventType } from "../../../../shared/agent/external-agent-event-type.ts";
import { ModelCatalogEventType, ModelCatalogIpcChannel } from "../../../../shared/channels/model-catalog.ts";
import type { CatalogModel } from "../../../../shared/models/catalog-model.ts";
import type { Shell } from "../../../shell/api/shell.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { SettingsStorage } from "../../database/storage/settings-storage.ts";
import { addUser, tempActorsDatabase } from "../../database/testing/temp-actors-database.ts";
import { FakeRequestHub } from "../../interfaces/SubSystem/testing/fake-request-hub.ts";
import { bindSecretServices } from "../secrets/testing/bind-secret-services.ts";
import { FakeSecureStorage } from "../secrets/testing/fake-secure-storage.ts";
import { createModelCatalogSubsystem } from "./create-model-catalog-subsystem.ts";
import type { ModelCatalogSubsystem } from "./model-catalog-subsystem.ts";

/**
 * Easy to recognise, so that a test can search an address for it.
 */
const KEY = "sk-marked-7f3a9c51";
const { GET_CURATED, GET_AVAILABLE, SET_CURATION, ADD_CUSTOM, REMOVE_CUSTOM, REFRESH } =
  ModelCatalogIpcChannel;

let database: DatabaseAPI;
let secureStorage: FakeSecureStorage;
let requests: FakeRequestHub;
let bus: CentralEventBus;
let catalog: ModelCatalogSubsystem;
let reasons: string[];
const fetchModels = vi.fn<typeof fetch>();

/** A new process over the same databases. */
async function start(): Promise<void> {
  secureStorage = new FakeSecureStorage();
  requests = new FakeRequestHub();
  const container = bindSecretServices(database.infra, secureStorage);
  providePlatformShell({ secureStorage, requests } as unknown as Shell);
  const settings = { getStorage: () => new SettingsStorage(database.infra) };
  container.rebind(ServiceTokens.SettingsSubsystem, settings as never, { type: "singleton" });
  bus = container.resolve(ServiceTokens.CentralEventBus);
  reasons = [];
  // Subscribed before the subsystem exists, so that an update during its start would be noted too.
  bus.subscribe(ModelCatalogEventType.UPDATED, ({ data }) => {
    reasons.push((data as { reason: string }).reason);
  });
  catalog = createModelCatalogSubsystem(container);
  await catalog.initialize();
}

async function ask<Answer>(channel: string, request: object = {}): Promise<Answer> {
  // Speaks as ada unless the request names another user, since its fields are spread last.
  const answer = await requests.invoke(channel, { userId: "ada", ...request });
  return (answer as { data: Answer }).data;
}

const announce = (type: string, data: object = {}) =>
  bus.publish(createBusEvent({ type, category: "SYSTEM", severity: "info", data }));

beforeEach(async () => {
  // Takes away the recorded calls and the implementation alike, so the next line has to set one
  // again.
  fetchModels.mockReset();
  fetchModels.mockImplementation(async () => Response.json({ data: [{ id: "model-of-tomorrow" }] }));
  vi.stubGlobal("fetch", fetchModels);
  database = await tempActorsDatabase();
  addUser(database, "ada");
  await start();
});

afterEach(async () => {
  // Goes first, while the container and the shell it was started with are still in place.
  await catalog.shutdown();
  providePlatformShell(undefined);
  DIContainer.getInstance().reset();
  vi.unstubAllGlobals();
});

it("knows the models of stored keys after a restart, and asks their providers once keys can be read", async () => {
  DIContainer.getInstance().resolve(ServiceTokens.SecretStore).storeSecret("api-token:anthropic", KEY);
  // The key is stored during the first run and must be found by the second.
  await catalog.shutdown();
  await start();

  const curated = await ask<CatalogModel[]>(GET_CURATED);
  expect(curated.map(({ executionTargetId }) => executionTargetId)).toEqual([
    "anthropic:claude-sonnet-4-6",
    "anthropic:claude-opus-4-6",
    "anthropic:claude-haiku-4-5-20251001",
  ]);
  // The list came without reaching the secure storage or the network.
  expect([secureStorage.reached, fetchModels.mock.calls.length]).toEqual([0, 0]);

  // From here on keys can be read, which sets off the question to the provider.
  await DIContainer.getInstance().resolve(ServiceTokens.EncryptionService).prepareForUserInitiatedAccess();
  await vi.waitFor(() => expect(reasons).toEqual(["refresh", "auth-change"]));
  const [address, options] = fetchModels.mock.lastCall ?? [];
  // The key must travel in a header and not in the address.
  expect([String(address).includes(KEY), new Headers(options?.headers).get("x-api-key")]).toEqual([
    false,
    KEY,
  ]);
  const { models } = await ask<{ models: CatalogModel[] }>(GET_AVAILABLE);
  // A newly reported model comes last and is off.
  expect(models.at(-1)).toMatchObject({ executionTargetId: "anthropic:model-of-tomorrow", enabled: false });
});

it("keeps what a user decides about the models", async () => {
  DIContainer.getInstance().resolve(ServiceTokens.SecretStore).storeSecret("api-token:openai", KEY);
  const custom = { runtime: "internal-cloud", providerModelId: "gpt-9", displayName: "" };
  const userDisabled = ["internal-cloud:gpt-5.5"];
  // Choices are named by runtime, here internal-cloud, while the lists below name the provider.
  await ask(SET_CURATION, { userEnabled: ["internal-cloud:gpt-5.2"], userDisabled });
  await ask(ADD_CUSTOM, custom);
  await expect(ask(SET_CURATION, { userEnabled: "all" })).rejects.toThrow("Validation failed");
  // The refused request left no third entry.
  expect(reasons).toEqual(["curation", "curation"]);

  await catalog.shutdown();
  await start();
  const targets = async () => (await catalog.getCuratedModels("ada")).map((model) => model.executionTargetId);
  // gpt-5.5 was switched off, gpt-5.2 switched on and gpt-9 added; all three decisions outlive the
  // restart.
  expect(await targets()).toEqual([
    "openai:gpt-5.4",
    "openai:gpt-5.4-mini",
    "openai:gpt-5.2",
    "openai:gpt-9",
  ]);
  await ask(REMOVE_CUSTOM, custom);
  expect(await targets()).not.toContain("openai:gpt-9");
  // Ada's choices don't reach another user, who has three models.
  expect(await catalog.getCuratedModels("default")).toHaveLength(3);
});

it("refreshes once more for all the changes that come while it refreshes", async () => {
  const refresh = vi.spyOn(catalog.service, "refresh");
  // This probe says outright that nothing changed, so no refresh starts.
  announce(ExternalAgentEventType.RUNTIME_PROBED, { modelsMayHaveChanged: false });
  expect(refresh).not.toHaveBeenCalled();
  // The first starts a refresh; the next two come while it runs and share a second one, hence two
  // calls and two reasons.
  announce(ExternalAgentEventType.RUNTIME_PROBED);
  announce(AgentStatusEventType.STATUS_CHANGED);
  announce(AgentStatusEventType.PROVIDER_CHANGED);
  await vi.waitFor(() => expect(reasons).toEqual(["auth-change", "auth-change"]));
  expect(refresh).toHaveBeenCalledTimes(2);
  // Answered without waiting for the models; the update follows, with the reason of a plain
  // refresh.
  expect(await ask(REFRESH)).toEqual({ accepted: true });
  await vi.waitFor(() => expect(reasons).toEqual(["auth-change", "auth-change", "refresh"]));
});
