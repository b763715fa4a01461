/*
 * Checks what the catalogue sources offer when a live list is complete, empty, useless, failing or
 * absent. The enumerators are called directly with small hand-made listers, while LocalModelSource
 * is tested through RawModelCatalogService, because the two decide together when to list again.
 * Several expectations rest on the static models of xai, so a change to those shows up here.
 */
import { expect, it, vi } from "vitest";
import type { CatalogModel } from "../../../../../shared/models/catalog-model.ts";
import { staticModelsForProvider } from "../../../../../shared/models/static-models.ts";
import { createTestProviders } from "../../agent/testing/create-test-providers.ts";
import { ModelServices } from "../../agent/testing/model-services.ts";
import { RawModelCatalogService } from "../raw-model-catalog-service.ts";
import { createCachedCloudModelLister, listCloudModels } from "./cloud-model-lister.ts";
import { enumerateClaudeModels, enumerateCodexModels } from "./enumerate-external-models.ts";
import { enumerateInternalCloudModels } from "./enumerate-internal-cloud-models.ts";
import { enumerateInternalLocalModels } from "./enumerate-internal-local-models.ts";
import { LocalModelSource } from "./local-model-source.ts";
import { resolveExternalRuntimeSources } from "./resolve-external-runtime-sources.ts";

const idsOf = (models: readonly CatalogModel[]) => models.map(({ providerModelId }) => providerModelId);
/**
 * Makes a lister that answers with these ids. Without arguments it gives an empty list, and with
 * an empty string one model whose id is empty, which is a different case.
 */
const listing =
  (...ids: string[]) =>
  async () =>
    ids.map((id) => ({ id }));
/**
 * Rejects when it is called and not before, so that no rejection is left unhandled while the
 * tables of cases are being built. It also serves as a failing hasCredential and isReady.
 */
const failing = () => Promise.reject(new Error("down"));

const xai = {
  providerId: "xai",
  hasCredential: () => true,
  listModels: () => staticModelsForProvider("xai"),
};
/**
 * The static models in their expected order. The first of them returns further down as
 * local-gemma:grok-4.
 */
const KNOWN = ["grok-4", "grok-4.1-fast", "grok-3", "grok-3-mini"];

// In the first row grok-3 is known already and is not repeated, the dated grok-9-2027-01-31 is
// dropped, and grok-9 is added behind the four known ones. In the other rows nothing usable is
// listed, and the static models remain.
it.each([
  ["a list", listing("grok-3", "grok-9-2027-01-31", "grok-9"), [...KNOWN, "grok-9"]],
  ["an empty list", listing(), KNOWN],
  ["a list without ids", listing(""), KNOWN],
  ["a failure", failing, KNOWN],
  ["no list", undefined, KNOWN],
])("With %s, a provider has these models", async (_, listLive, expected) => {
  const models = await enumerateInternalCloudModels({ ...xai, listLive });
  expect(idsOf(models)).toEqual(expected);
  // Only the first row has this model, hence the condition. As the static list knows nothing of
  // it, it comes out as legacy and without capabilities.
  const unknown = models.find(({ providerModelId }) => providerModelId === "grok-9");
  if (unknown) expect([unknown.lifecycle, unknown.capabilities]).toEqual(["legacy", undefined]);
});

it("A provider without a key has no models", async () => {
  expect(await enumerateInternalCloudModels({ ...xai, hasCredential: () => false })).toEqual([]);
  // A check that fails counts as having no key and does not make the enumeration reject.
  expect(await enumerateInternalCloudModels({ ...xai, hasCredential: failing })).toEqual([]);
});

it("A provider's list is asked for now and then, and only what chats is taken", async () => {
  let now = 0;
  // The second model is for embeddings and must be missing from the result.
  const answer = { models: [{ name: "models/gemini-9" }, { name: "models/gemini-embedding-1" }] };
  const send = vi.fn(async () => Response.json(answer));
  let key = "key";
  const list = createCachedCloudModelLister({
    providerId: "google",
    getApiKey: () => key,
    fetch: send,
    clock: () => now,
    cache: new Map(),
    timeToLiveMs: 100,
  });
  // Both calls start before an answer is there and must share one request: the count is still 1
  // after these two and the one at 99.
  const [first, second] = await Promise.all([list(), list()]);
  expect([first, second]).toEqual([[{ id: "models/gemini-9" }], [{ id: "models/gemini-9" }]]);
  now = 99;
  await list();
  expect(send).toHaveBeenCalledTimes(1);
  // The boundary: at 99 the answer from time 0 is still used, and at exactly 100, the whole
  // timeToLiveMs, it is asked for again.
  now = 100;
  await list();
  expect(send).toHaveBeenCalledTimes(2);
  // The clock stays at 100, so the third request is due to the new key alone. A list fetched with
  // one key is not given out for another.
  key = "another";
  await list();
  expect(send).toHaveBeenCalledTimes(3);

  const refusal = async () => new Response("Bad key: key", { status: 401 });
  await expect(listCloudModels("google", "key", { fetch: refusal })).rejects.toThrow(
    "Cloud models request for 'google' failed with HTTP 401",
  );
  await expect(listCloudModels("acme", "key")).rejects.toThrow(
    "No cloud models endpoint for provider 'acme'",
  );
});

it("The models of this computer come from the local model and the local server", async () => {
  const localGemma = { available: true, listModels: () => staticModelsForProvider("xai").slice(0, 1) };
  const localServer = {
    reachable: true,
    providerId: "local-server",
    modelIds: ["qwen/qwen3", ""],
    cloudModelIds: ["gpt-oss:120b-cloud"],
  };
  // Of the two modelIds the empty one yields no model. The cloud model counts as internal-cloud
  // although the local server lists it.
  const models = await enumerateInternalLocalModels({ localGemma, localServer });
  expect(models.map(({ runtime }) => runtime)).toEqual([
    "internal-local",
    "internal-local",
    "internal-cloud",
  ]);
  // A model id may hold a colon itself, as gpt-oss:120b-cloud does, so only the first colon parts
  // the target from the model.
  expect(models.map(({ executionTargetId }) => executionTargetId)).toEqual([
    "local-gemma:grok-4",
    "local-server:qwen/qwen3",
    "ollama-cloud:gpt-oss:120b-cloud",
  ]);
});

it("A model server that is started later is listed, and one that ends is not", async () => {
  // With await using, the services are disposed of when the test ends, even if an expectation
  // fails.
  await using services = await ModelServices.start();
  services.localModels = [];
  const providers = createTestProviders(services, { keys: {} });
  const agent = {
    wakeProviders: () => providers.ensureProvidersInitialized(),
    getProviderManager: () => providers,
  };
  // This container gives the same agent whatever token it is asked for.
  const local = new LocalModelSource({ hasBinding: () => true, resolve: () => agent as never });
  // The second function is how the service learns that its list is out of date; the source
  // compares what the server has now with what it had when last enumerated.
  const catalog = new RawModelCatalogService(
    () => [local],
    () => local.hasChanged(),
  );
  const refresh = vi.spyOn(catalog, "refresh");
  const list = async () => idsOf((await catalog.getRawCatalog()).models);
  expect(await list()).toEqual([]);
  services.localModels = [{ id: "glm-4.6:cloud" }, { id: "qwen3-8b" }];
  // The cloud model comes last although the server names it first.
  expect(await list()).toEqual(["qwen3-8b", "glm-4.6:cloud"]);
  // Some list them in another order each time.
  services.localModels = services.localModels.toReversed();
  expect(await list()).toHaveLength(2);
  services.localModels = [];
  expect(await list()).toEqual([]);
  // Four lists but three refreshes: the first one, the one after two models appear and the one
  // after they go. The reversed order causes none, because the source sorts the ids before it
  // compares them.
  expect(refresh).toHaveBeenCalledTimes(3);
});

it("Agent programs offer what they list, or else what they surely have", async () => {
  const ready = { instanceId: "i", isReady: () => true };
  const codexSeed = ["gpt-5.5", "gpt-5.4", "gpt-5.4-mini"];
  const claudeSeed = ["sonnet", "opus", "haiku"];
  // No lister, an empty list, a model without an id and a failure all end in the same seed.
  for (const listLive of [undefined, listing(), listing(""), failing]) {
    expect(idsOf(await enumerateCodexModels({ ...ready, listLive }))).toEqual(codexSeed);
  }
  // A usable list replaces the Codex seed entirely: o9 stands alone.
  expect(idsOf(await enumerateCodexModels({ ...ready, listLive: listing("o9") }))).toEqual(["o9"]);
  // If readiness cannot be found out there are no models at all, not even the seed.
  expect(await enumerateCodexModels({ ...ready, isReady: failing })).toEqual([]);

  const listLive = async () => [{ value: "opus", displayName: "Opus 9" }];
  const claude = await enumerateClaudeModels({ ...ready, listLive });
  // For Claude the live list is merged with the seed: opus takes its live name and moves to the
  // front, and sonnet and haiku follow from the seed.
  expect(claude.map(({ displayName }) => displayName)).toEqual(["Opus 9", "Claude Sonnet", "Claude Haiku"]);
  expect(idsOf(await enumerateClaudeModels({ ...ready, listLive: failing }))).toEqual(claudeSeed);
});

it("Only programs that are switched on are asked", async () => {
  const status = { runtimeState: "ready" };
  const runtimes = {
    listInstancesForCatalog: () => [
      { instance: { id: "a", providerKind: "codex", enabled: true }, status },
      { instance: { id: "b", providerKind: "claude", enabled: true }, status },
      { instance: { id: "c", providerKind: "claude", enabled: false }, status },
    ],
    listLiveModelsForInstance: listing("model-9"),
  };
  const container = { hasBinding: () => true, resolve: () => runtimes as never };
  const sources = await resolveExternalRuntimeSources(container);
  expect(sources.map(({ label }) => label)).toEqual(["external-codex:a", "external-claude:b"]);
  // The key is made of the kind of program and the model, while the instance appears in
  // executionTargetId. The lister gave an id, so this also covers its renaming to value.
  expect(await sources[1]!.enumerate()).toContainEqual(
    expect.objectContaining({ key: "external-claude:model-9", executionTargetId: "b" }),
  );
});
