/*
 * Runs AgentRegistry with a real AgentStorage on a temporary database and with test providers
 * whose keys the tests add and remove. The tests write rows or keys first and then tell the
 * registry to read them anew, which shows what it keeps in memory and which call makes it look
 * again. The model services are started once for all tests, while database, storage, keys and
 * registry are made anew for each.
 */
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from "vitest";
import type { DatabaseAPI } from "../../../database/database-api.ts";
import { addRow } from "../../../database/testing/add-row.ts";
import { tempActorsDatabase } from "../../../database/testing/temp-actors-database.ts";
import { ProjectAgentMissingError } from "../errors/agent-binding-errors.ts";
import { createTestProviders } from "../testing/create-test-providers.ts";
import { ModelServices } from "../testing/model-services.ts";
import { type AgentConfiguration, DEFAULT_AGENT_ID } from "./agent-configuration.ts";
import { AgentRegistry } from "./agent-registry.ts";
import { AgentStorage } from "./agent-storage.ts";
import { DEFAULT_SYSTEM_AGENT } from "./default-system-agent.ts";

/**
 * Matches the id "project:vault-v1:7" used below, which is made of these two values.
 */
const PROJECT = { vaultId: "vault-v1", projectId: 7 };

let services: ModelServices;
let database: DatabaseAPI;
let storage: AgentStorage;
/**
 * The providers hold this very object, so tests edit it in place; assigning a new one after the
 * setup would not reach them.
 */
let keys: Record<string, string>;
let registry: AgentRegistry;
const notify = vi.fn();

beforeAll(async () => {
  services = await ModelServices.start();
});
afterAll(() => services.close());
beforeEach(async () => {
  notify.mockReset();
  database = await tempActorsDatabase();
  storage = new AgentStorage(database);
  keys = { "api-token:openai": "sk-1" };
  const providers = createTestProviders(services, { keys, environment: {} });
  registry = new AgentRegistry({ providers, storage, notifications: { notify } });
});

function agent(details: Partial<AgentConfiguration> = {}): AgentConfiguration {
  // The details come last so that a test can override any field, even the id. Whatever isn't
  // overridden, such as the model, is the default agent's.
  return { ...DEFAULT_SYSTEM_AGENT, id: "mira", name: "Mira", workflowIds: [], isDefault: false, ...details };
}

describe("The agents", () => {
  it("are there after the start, but for a damaged one", async () => {
    await storage.createAgent(storage.fromConfiguration(agent()));
    // The model is emptied in the finished row, because AgentConfigurationSchema asks for at least
    // one character. Such a row is left out without making the registry degraded.
    await storage.createAgent({ ...storage.fromConfiguration(agent({ id: "broken" })), model: "" });
    await registry.initialize();
    // No test code stored the default agent; `initialize` sees to it.
    expect(registry.getAgents().map(({ id }) => id)).toEqual([DEFAULT_AGENT_ID, "mira"]);
    expect(registry.isDegraded).toBe(false);
  });

  it("run as they are stored as soon as they are read anew", async () => {
    await registry.initialize();
    await storage.createAgent(storage.fromConfiguration(agent()));
    // Writing to the storage doesn't change the registry by itself. The same call adds an agent
    // that is new and drops one whose row is gone.
    await registry.refreshAgent("mira");
    expect(registry.getAgentConfig("mira")?.name).toBe("Mira");
    await storage.deleteAgent("mira");
    await registry.refreshAgent("mira");
    expect(registry.getAgent("mira")).toBeUndefined();
  });

  // Both spellings lead to the same model: the provider in front of the slash is not part of the
  // id that the model ends up with.
  it.each([
    ["openai/gpt-5.4", "gpt-5.4"],
    ["gpt-5.4", "gpt-5.4"],
  ])("with %s work with %s", async (model, expected) => {
    await registry.reinitialize(true);
    await registry.registerAgent(agent({ model }));
    expect(registry.getAgent("mira")?.resolveModel().modelId).toBe(expected);
  });

  it("can't work without any provider", async () => {
    delete keys["api-token:openai"];
    await registry.registerAgent(DEFAULT_SYSTEM_AGENT);
    // Registering succeeds without a provider, since the model is looked for only here. The
    // default agent's model may be replaced by another, but none is available.
    expect(() => registry.getAgent(DEFAULT_AGENT_ID)?.resolveModel()).toThrow(
      'Cannot create agent "Kestrune Assistant": No providers configured',
    );
  });

  it("do without tools that nobody knows", async () => {
    await registry.registerAgent(
      agent({ toolIds: ["gone"], searchableToolIds: ["lost"], workflowIds: ["old"] }),
    );
    // Unknown ids leave empty records and don't keep the agent from being registered.
    expect(registry.getAgent("mira")).toMatchObject({ tools: {}, searchableTools: {}, workflows: {} });
  });
});

describe("Without a provider", () => {
  // Runs after the outer `beforeEach`, so the registry already exists when the key goes, but
  // hasn't read anything yet.
  beforeEach(() => {
    delete keys["api-token:openai"];
  });

  it("the agents wait for one, and nobody is told again what they know", async () => {
    await registry.initialize();
    expect(registry.isDegraded).toBe(true);
    expect(await registry.reinitialize(true)).toBe(false);
    // There was no provider before the second attempt either, so nothing has changed that the user
    // would need to hear.
    expect(notify).not.toHaveBeenCalled();
    keys["api-token:openai"] = "sk-1";
    expect(await registry.reinitialize()).toBe(true);
    expect(registry.isDegraded).toBe(false);
    expect(registry.getAgent(DEFAULT_AGENT_ID)).toBeDefined();
  });

  it("the user learns of it when the last one is gone", async () => {
    // The key has to be there for one round first: the message is about losing the last provider,
    // not about never having had one.
    keys["api-token:openai"] = "sk-1";
    await registry.reinitialize(true);
    delete keys["api-token:openai"];
    expect(await registry.reinitialize(true)).toBe(false);
    expect(notify).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({
        title: "API Key Required",
        technicalDetails: { code: "NO_PROVIDER_AVAILABLE", metadata: { providerType: "any" } },
      }),
    );
  });
});

it("The user learns of a key that can't be used", async () => {
  // A blank key counts as one that was entered but can't be used. The OpenAI key is still there,
  // so the message concerns this provider alone.
  keys["api-token:gemini"] = " ";
  await registry.reinitialize(true);
  // Takes the first argument of the first call, which is the message itself.
  const [[{ title, recoveryActions }]] = notify.mock.calls as [[Record<string, unknown[]>]];
  expect(title).toBe("Google API Key Invalid");
  expect(recoveryActions?.[0]).toMatchObject({
    hitlTemplate: { title: "Enter Google API Key", inputData: { placeholder: "AIza..." } },
  });
});

describe("A project's agent", () => {
  it("has the default agent's model until it is given one", async () => {
    // Stored without a model, so the agent depends on the default one. The registry hasn't loaded
    // that yet, and therefore the first request fails.
    await storage.insertProjectAgent({ ...PROJECT, id: "project:vault-v1:7", name: "Boat" });
    const diagnosis = "NULL model and vault-default agent";
    await expect(registry.getOrCreateProjectAgent(PROJECT)).rejects.toThrow(diagnosis);
    await registry.initialize();
    // Asks the registry each time, because a config that was kept from before wouldn't show the
    // changes made below.
    const modelOf = async () => (await registry.getOrCreateProjectAgent(PROJECT)).config.model;
    expect(await modelOf()).toBe(DEFAULT_SYSTEM_AGENT.model);
    await storage.updateAgent(DEFAULT_AGENT_ID, { model: "grok-4" });
    // Only the default agent is refreshed; the project's agent follows with the inherited model
    // without being invalidated itself.
    await registry.refreshAgent(DEFAULT_AGENT_ID);
    expect(await modelOf()).toBe("grok-4");
    await storage.updateAgent("project:vault-v1:7", { model: "gpt-5.4" });
    // This time the project's own row has changed, so its own entry has to be dropped for the new
    // model to count.
    registry.invalidateProjectAgent("project:vault-v1:7");
    expect(await modelOf()).toBe("gpt-5.4");
  });

  it("is never made up", async () => {
    // No row was inserted. A connection's agent would be created in this case, a project's is
    // refused.
    await expect(registry.getOrCreateProjectAgent(PROJECT)).rejects.toThrow(ProjectAgentMissingError);
  });
});

describe("A connection's agent", () => {
  it("is created once, and inherits what it has not set itself", async () => {
    await registry.initialize();
    // Both requests start before either has finished, and getting the same object twice shows that
    // they share one creation.
    const [first, second] = await Promise.all([
      registry.getOrCreateConnectionAgent({ vaultId: "v1" }),
      registry.getOrCreateConnectionAgent({ vaultId: "v1" }),
    ]);
    expect(first).toBe(second);
    expect(first.config).toMatchObject({
      name: "Terminal Connection Agent",
      instructions: DEFAULT_SYSTEM_AGENT.instructions,
      trustLevel: "trusted",
    });
    // The inherited values are in the config only. The row keeps null, which is what marks them as
    // inherited.
    expect(await storage.getAgent("connection:v1")).toMatchObject({ model: null, instructions: null });
  });

  it("still inherits its instructions after a start, when it has a model of its own", async () => {
    await storage.insertConnectionAgent({ id: "connection:v1", name: "Bot", vaultId: "v1" });
    // Model and instructions are inherited separately: setting one leaves the other null in the
    // row.
    await storage.updateAgent("connection:v1", { model: "gpt-5.4" });
    await registry.initialize();
    const { config } = await registry.getOrCreateConnectionAgent({ vaultId: "v1" });
    expect(config).toMatchObject({ model: "gpt-5.4", instructions: DEFAULT_SYSTEM_AGENT.instructions });
  });

  it("keeps to the policies that were set last", async () => {
    const policies = () => registry.getConnectionActionPolicies("connection:v1");
    expect(await policies()).toBeNull();
    await storage.insertConnectionAgent({ id: "connection:v1", name: "Bot", vaultId: "v1" });
    await storage.updateAgent("connection:v1", { action_policies: { "note.delete": "block" } });
    // The earlier answer is still given although the row now has policies. Even "no policies" is
    // remembered until the agent is invalidated.
    expect(await policies()).toBeNull();
    registry.invalidateConnectionAgent("connection:v1");
    expect(await policies()).toEqual({ "note.delete": "block" });
    // Written straight into the table, past AgentStorage, to get the text "blocked" into the
    // column. It is read as "block", so the action stays forbidden.
    addRow(database.get("actors.db"), "agents", {
      id: "connection:v2",
      name: "Bot",
      action_policies: '{"note.delete":"blocked"}',
    });
    expect(await registry.getConnectionActionPolicies("connection:v2")).toEqual({ "note.delete": "block" });
  });
});
