import { afterAll, beforeAll, expect, it } from "vitest";
import type { ProviderManager } from "../providers/provider-manager.ts";
import { createTestProviders } from "../testing/create-test-providers.ts";
import { ModelServices } from "../testing/model-services.ts";
import { resolveRunModel } from "./resolve-run-model.ts";

let services: ModelServices;
let providers: ProviderManager;

beforeAll(async () => {
  services = await ModelServices.start();
  services.localModels = [{ id: "qwen/qwen3-8b" }];
  providers = createTestProviders(services);
  await providers.ensureProvidersInitialized();
});
afterAll(() => services.close());

it.each([
  ["gpt-5.4", undefined, { modelId: "gpt-5.4", providerId: "openai", modelInfoSource: "catalog-metadata" }],
  ["xai/grok-4", undefined, { modelId: "grok-4", providerId: "xai", modelInfoSource: "provider-metadata" }],
  ["grok-4", "xai", { modelId: "grok-4", providerId: "xai", modelInfoSource: "provider-metadata" }],
  ["qwen/qwen3-8b", undefined, { modelId: "qwen/qwen3-8b", modelInfoSource: "provider-metadata" }],
  [undefined, undefined, { modelId: "gpt-5.5", providerId: "openai" }],
])("finds the model %s of the provider %s, and what is known of it", (modelId, providerId, expected) => {
  const agent = {
    config: { model: "openai/gpt-5.5" } as never,
    resolveModel: () => providers.getProvider("gpt-5.5"),
  };
  const { model, modelInfo, ...details } = resolveRunModel(providers, agent, modelId, providerId);
  expect({ ...details, modelId: model.modelId }).toMatchObject(expected);
  expect(modelInfo?.contextWindow).toBeGreaterThan(0);
});

it("refuses a model that nobody serves", () => {
  const agent = {
    config: { model: "gpt-5.5" } as never,
    resolveModel: () => providers.getProvider("gpt-5.5"),
  };
  expect(() => resolveRunModel(providers, agent, "nobody/knows-it")).toThrow("No provider found");
});
