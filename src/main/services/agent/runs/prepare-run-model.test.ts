import { expect, it } from "vitest";
import { keepChosenModel, noteUnchosenModel } from "../../../../../shared/agent/model-of-conversation.ts";
import { tempActorsDatabase } from "../../../database/testing/temp-actors-database.ts";
import { DEFAULT_AGENT_ID } from "../agents/agent-configuration.ts";
import { AgentRegistry } from "../agents/agent-registry.ts";
import type { AgentRow } from "../agents/agent-row.ts";
import { AgentStorage } from "../agents/agent-storage.ts";
import { createTestProviders } from "../testing/create-test-providers.ts";
import { ModelServices } from "../testing/model-services.ts";
import { prepareRunModel, type WantedModel } from "./prepare-run-model.ts";

const BUILT_IN = "openai/gpt-5.5";
const HERE = "local-server/qwen3-8b";

/** Who answers in a vault with a model server that is off and a key for Anthropic, in the window and for a chat bot. */
async function findAnswerer(
  chosen: { readonly byDefault?: string; readonly forBot?: string },
  wanted?: WantedModel,
) {
  await using services = await ModelServices.start();
  const storage = new AgentStorage(await tempActorsDatabase());
  const keys = { "api-token:anthropic": "sk-ant-1" };
  const providers = createTestProviders(services, { keys, environment: {} });
  const registry = new AgentRegistry({ providers, storage });
  await registry.initialize();
  const choose = async (id: string, model: AgentRow["model"] = null) => {
    if (model) await storage.updateAgent(id, { model });
    await registry.refreshAgent(id);
  };
  const connection = { vaultId: "vault-1" };
  const { config } = await registry.getOrCreateConnectionAgent(connection);
  await choose(DEFAULT_AGENT_ID, chosen.byDefault);
  await choose(config.id, chosen.forBot);
  const agents = [
    registry.getAgent(DEFAULT_AGENT_ID)!,
    await registry.getOrCreateConnectionAgent(connection),
  ];
  return Promise.all(
    agents.map((agent) =>
      prepareRunModel(registry, agent, wanted).then(
        ({ model }) => model.modelId,
        (error: Error) => error.message,
      ),
    ),
  );
}

it("What only somebody’s choice may use isn’t used without it, and whoever asks is told to choose", async () => {
  await using services = await ModelServices.start();
  services.localModels = [{ id: "helper:latest", remote_host: "https://ollama.com:443" }];
  const providers = createTestProviders(services, { keys: {} });
  const registry = new AgentRegistry({ providers, storage: new AgentStorage(await tempActorsDatabase()) });
  await registry.initialize();
  await expect(prepareRunModel(registry, registry.getAgent(DEFAULT_AGENT_ID)!)).rejects.toThrow(
    "GPT-5.5 can’t be reached. Check the key for OpenAI in Settings, or choose another model.",
  );
});

it("Only the model that nobody has chosen gives way to another", async () => {
  const isOff = "qwen3-8b can’t be reached. Start its server, or choose another model.";
  const hasNoKey = "GPT-5.5 can’t be reached. Check the key for OpenAI in Settings, or choose another model.";
  const substitute = "claude-sonnet-4-6";
  expect(await findAnswerer({})).toEqual([substitute, substitute]);
  expect(await findAnswerer({ byDefault: HERE })).toEqual([isOff, isOff]);
  expect(await findAnswerer({ forBot: HERE })).toEqual([substitute, isOff]);
  expect(await findAnswerer({ forBot: BUILT_IN })).toEqual([substitute, hasNoKey]);
  expect(await findAnswerer({}, { modelId: BUILT_IN })).toEqual([hasNoKey, hasNoKey]);
  expect(await findAnswerer({}, { modelId: "qwen3-8b", providerId: "local-server" })).toEqual([isOff, isOff]);
  // Model servers call models by their makers, who could be asked for them.
  const ofMaker = "anthropic/claude-mini can’t be reached. Start its server, or choose another model.";
  for (const wanted of [
    { modelId: "local-server/anthropic/claude-mini" },
    { modelId: "anthropic/claude-mini", providerId: "local-server" },
  ]) {
    expect(await findAnswerer({}, wanted)).toEqual([ofMaker, ofMaker]);
  }
});

const LOST = "local-server/qwen2-7b";
const SERVICE = "anthropic/claude-sonnet-4-6";
const LOST_SERVICE = "google/gemini-3-pro";
const IN_CLOUD = "ollama-cloud/helper:latest";

it.each<[string, { chosen?: string; last?: string; ofAgent?: string }, string]>([
  ["what was chosen for the conversation", { chosen: SERVICE, ofAgent: HERE }, "claude-sonnet-4-6"],
  ["nobody in place of that", { chosen: "local-server/qwen1", ofAgent: HERE }, "qwen1 can’t be reached"],
  ["the agent’s model after a service", { last: SERVICE, ofAgent: HERE }, "qwen3-8b"],
  ["the agent’s service after another one", { last: BUILT_IN, ofAgent: SERVICE }, "claude-sonnet-4-6"],
  ["nobody in place of a service of the agent", { ofAgent: LOST_SERVICE }, "can’t be reached"],
  ["who is here, rather than a service of the agent", { last: HERE, ofAgent: SERVICE }, "qwen3-8b"],
  ["who is here, rather than Ollama’s cloud", { last: HERE, ofAgent: IN_CLOUD }, "qwen3-8b"],
  ["another one here in place of the agent’s", { ofAgent: LOST }, "qwen3-8b"],
  ["another one here in place of the last", { last: LOST, ofAgent: SERVICE }, "qwen3-8b"],
  ["the last where nobody has chosen", { last: SERVICE }, "claude-sonnet-4-6"],
  ["the built-in model where the last is gone", { last: LOST_SERVICE }, "gpt-5.5"],
])(
  "Answers, as the conversation and its agent have it: %s",
  async (_, { chosen, last, ofAgent }, expected) => {
    await using services = await ModelServices.start();
    services.localModels = [
      { id: "helper:latest", remote_host: "https://ollama.com:443" },
      { id: "qwen2-7b" },
    ];
    const keys = { "api-token:openai": "sk-1", "api-token:anthropic": "sk-ant-1" };
    const providers = createTestProviders(services, { keys });
    const storage = new AgentStorage(await tempActorsDatabase());
    const registry = new AgentRegistry({ providers, storage });
    await registry.initialize();
    await storage.updateAgent(DEFAULT_AGENT_ID, { model: ofAgent ?? BUILT_IN });
    await registry.refreshAgent(DEFAULT_AGENT_ID);
    await providers.ensureProvidersInitialized();
    // Nobody has looked since.
    services.localModels = [services.localModels[0]!, { id: "qwen3-8b" }];
    const conversation = chosen ? keepChosenModel(chosen) : last ? noteUnchosenModel(last) : {};
    const answering = prepareRunModel(registry, registry.getAgent(DEFAULT_AGENT_ID)!, { conversation }).then(
      ({ model }) => model.modelId,
      (error: Error) => error.message,
    );
    expect(await answering).toContain(expected);
    expect(registry.getAgentConfig(DEFAULT_AGENT_ID)?.model).toBe(ofAgent ?? BUILT_IN);
  },
);
