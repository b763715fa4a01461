/*
 * Checks what the directory lists of providers, agents and workflows, and how the settings of the
 * connection agent are read and changed. Every test starts with new model services, a temporary
 * agent database and an initialized registry. The directory sees only the registry and the
 * workflows, so an agent must reach the registry before it can be listed.
 */
import { beforeEach, expect, it, onTestFinished } from "vitest";
import { tempActorsDatabase } from "../../../../database/testing/temp-actors-database.ts";
import { DEFAULT_AGENT_ID } from "../../agents/agent-configuration.ts";
import { AgentRegistry } from "../../agents/agent-registry.ts";
import { AgentStorage } from "../../agents/agent-storage.ts";
import { createTestProviders } from "../../testing/create-test-providers.ts";
import { ModelServices } from "../../testing/model-services.ts";
import { createSequentialPipeline } from "../../workflows/create-sequential-pipeline.ts";
import { WorkflowRegistry } from "../../workflows/workflow-registry.ts";
import { AssistantDirectory } from "./assistant-directory.ts";
import { ConnectionAgentSettings } from "./connection-agent-settings.ts";

/**
 * Replaced before each test, so agents and settings stored by one test can't show up in the next.
 */
let registry: AgentRegistry;
let storage: AgentStorage;
let directory: AssistantDirectory;

beforeEach(async () => {
  const services = await ModelServices.start();
  // Registered right after the start, so the services are closed even if a later step of the setup
  // fails.
  onTestFinished(() => services.close());
  storage = new AgentStorage(await tempActorsDatabase());
  registry = new AgentRegistry({ providers: createTestProviders(services, { environment: {} }), storage });
  // Has to be finished before the tests ask for the default agent, which they expect without
  // adding it themselves.
  await registry.initialize();
  const workflows = new WorkflowRegistry();
  workflows.register("greet", createSequentialPipeline("greet", []));
  directory = new AssistantDirectory({ registry, workflows });
});

it("lists providers, with their models where they are wanted", () => {
  const { providers, defaultProvider } = directory.getProviders();
  expect(defaultProvider).toBe("openai");
  expect(providers.find(({ id }) => id === "openai")).toMatchObject({
    isDefault: true,
    models: expect.arrayContaining(["gpt-5.5"]),
  });
  // Without models the key is absent altogether, not an empty list.
  expect(directory.getProviders(false).providers[0]).not.toHaveProperty("models");
});

it("lists agents and workflows", async () => {
  for (const [vaultId, projectId] of [
    ["vault-1", 7],
    ["vault-2", 8],
  ] as const) {
    const id = `project:${vaultId}:${projectId}`;
    // The row is stored before the registry is asked for the same agent, with the id built from
    // the same vault and project.
    await storage.insertProjectAgent({ id, name: id, vaultId, projectId });
    await registry.getOrCreateProjectAgent({ vaultId, projectId });
  }
  const ids = (...request: Parameters<AssistantDirectory["getAgents"]>) =>
    directory.getAgents(...request).agents.map(({ id }) => id);
  expect(directory.getAgents().defaultAgent).toMatchObject({ id: DEFAULT_AGENT_ID });
  // A vault alone gives the default agent and that vault's project agents; the agent of the other
  // vault stays out.
  expect(ids(false, "vault-1")).toEqual([DEFAULT_AGENT_ID, "project:vault-1:7"]);
  // With a project named as well, only its agent is left, and even the default agent drops out.
  // The project is given as the string "8", though it was stored as a number.
  expect(ids(false, "vault-2", "8")).toEqual(["project:vault-2:8"]);
  expect(directory.getWorkflows()).toEqual({ workflows: [{ id: "greet", name: "greet" }] });
  expect(directory.getWorkflows(true).workflows).toMatchObject([{ description: "Pipeline: greet" }]);
});

it("tells how the agent for connections works, and changes it", async () => {
  const settings = new ConnectionAgentSettings({ registry, storage });
  const before = await settings.getConnectionAgentConfig("vault-1");
  // Nothing has been set yet, so each explicit value is null, while the resolved model is filled
  // in all the same.
  expect(before).toMatchObject({ explicit: { model: null, instructions: null, actionPolicies: null } });
  expect(before.resolved.model).toBeTruthy();
  await settings.setConnectionAgentConfig("connection:vault-1", { model: "grok-4", instructions: "Rhyme." });
  // Null clears the instructions. The model isn't mentioned and therefore keeps the value set one
  // line earlier.
  await settings.setConnectionAgentConfig("connection:vault-1", { instructions: null });
  // This id isn't a connection agent's. The call must neither throw nor change anything, which the
  // last expectation confirms in storage.
  await settings.setConnectionAgentConfig(DEFAULT_AGENT_ID, { model: "grok-4" });
  // After clearing, the resolved instructions are the ones from before the first change, while the
  // explicit model still wins.
  expect(await settings.getConnectionAgentConfig("vault-1")).toMatchObject({
    explicit: { model: "grok-4", instructions: null },
    resolved: { model: "grok-4", instructions: before.resolved.instructions },
  });
  expect((await storage.getAgent(DEFAULT_AGENT_ID))?.model).not.toBe("grok-4");
});
