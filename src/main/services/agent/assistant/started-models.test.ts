/*
 * Checks which model StartedModels picks for chats and workflows, using a real registry and
 * storage over a temporary database and a stub for the conversations. Each test calls start() for
 * a fresh set, in which one run is answered by a local model. Invocations that carry the run's id
 * can inherit that model, while those without it fall back to what the agent is configured with.
 */
import { expect, it, onTestFinished } from "vitest";
import type { StreamChatRequest } from "../../../../../shared/agent/stream-chat.ts";
import { tempActorsDatabase } from "../../../database/testing/temp-actors-database.ts";
import type { ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { DEFAULT_AGENT_ID } from "../agents/agent-configuration.ts";
import { AgentRegistry } from "../agents/agent-registry.ts";
import { AgentStorage } from "../agents/agent-storage.ts";
import { DEFAULT_SYSTEM_AGENT } from "../agents/default-system-agent.ts";
import { RunScopes } from "../attachments/actions/run-scopes.ts";
import { buildScopeAuthority } from "../memory/scope/build-scope-authority.ts";
import { createTestProviders } from "../testing/create-test-providers.ts";
import { ModelServices } from "../testing/model-services.ts";
import { StartedModels } from "./started-models.ts";

/**
 * Neither model is the one of the run, so the model in a result tells where it came from. For
 * "caller", gpt-5.4 would mean that the configuration had won over the run.
 */
const OWN = { "own-agent": "xai/grok-4", caller: "openai/gpt-5.4" };

/** A local model answers an agent, of which nobody but the conversation knows. All providers can be had. */
async function start() {
  const services = await ModelServices.start();
  onTestFinished(() => services.close());
  const storage = new AgentStorage(await tempActorsDatabase());
  const registry = new AgentRegistry({ providers: createTestProviders(services), storage });
  await registry.initialize();
  for (const [id, model] of Object.entries(OWN)) {
    await registry.registerAgent({ ...DEFAULT_SYSTEM_AGENT, id, model });
  }
  const runScopes = new RunScopes();
  const scopeAuthority = buildScopeAuthority({});
  const run = { vaultId: "vault-1", threadId: "thread-1", projectId: null, scopeAuthority };
  runScopes.begin("run-1", { ...run, model: { modelId: "qwen3-8b", providerId: "local-server" } });
  // Whatever id is asked for, the conversation has a model of its own and no creatorAgentId, so
  // the agent still comes from the request or is the default one.
  const threads = {
    get: async (_id: string) => ({ metadata: { _model: "google/gemini-2.5-pro" } }) as never,
  };
  // Equals the id of a registered agent, which is what lets the second row of the table below
  // count as the caller itself.
  const ctx = { actorId: "caller" };
  return {
    storage,
    registry,
    models: new StartedModels({ registry, threads, runScopes }),
    ofAgent: { ctx, runExecutionId: "run-1" } as ActionInvocationContext,
    ofProgram: { ctx } as ActionInvocationContext,
  };
}

// The source of the model differs by row. "own-agent" is not the caller and has its own model, so
// the run's is not inherited and grok-4 answers. With "thread-2" the conversation's model is taken
// before the request's modelId is looked at, hence gemini-2.5-pro even where grok-4 was named.
it.each<[string, Partial<StreamChatRequest>, string]>([
  ["that names nothing else", {}, "qwen3-8b"],
  ["to the agent itself", { agentId: "caller" }, "qwen3-8b"],
  ["to an agent with a model of its own", { agentId: "own-agent" }, "grok-4"],
  ["in a conversation with a model of its own", { threadId: "thread-2" }, "gemini-2.5-pro"],
  ["that names another model there", { threadId: "thread-2", modelId: "grok-4" }, "gemini-2.5-pro"],
  ["that names a model for a new one", { modelId: "claude-sonnet-4-6" }, "claude-sonnet-4-6"],
])("An agent’s message %s is answered by whom people expect", async (_what, request, modelId) => {
  const { models, ofAgent } = await start();
  const local = modelId === "qwen3-8b";
  expect(await models.findForChat({ prompt: "Hi", ...request }, ofAgent)).toMatchObject({ modelId, local });
});

it("A workflow works with the agent’s model, or as the person was told when they were asked", async () => {
  const { models, ofAgent, ofProgram, registry, storage } = await start();
  expect(await models.findForWorkflow({}, ofAgent)).toMatchObject({ modelId: "qwen3-8b", local: true });
  // Kept in a variable because answers are remembered by the identity of the request object, not
  // by its content.
  const request = {};
  const told = await models.findForWorkflow(request, ofProgram);
  expect(told).toMatchObject({ provider: "openai", displayName: "GPT-5.5", local: false });
  await storage.updateAgent(DEFAULT_AGENT_ID, { model: "anthropic/claude-next-9" });
  // The registry has to take up the stored change, or the last expectation would still see the
  // former model.
  await registry.refreshAgent(DEFAULT_AGENT_ID);
  // toBe asks for the very same object: the remembered answer outlives the change of model. The
  // equally empty but new object on the next line is resolved afresh.
  expect(await models.findForWorkflow(request, ofProgram)).toBe(told);
  expect(await models.findForWorkflow({}, ofProgram)).toMatchObject({ modelId: "claude-next-9" });
});
