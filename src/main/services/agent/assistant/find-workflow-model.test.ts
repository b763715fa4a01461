import { expect, it } from "vitest";
import { AgentRegistry } from "../agents/agent-registry.ts";
import { DEFAULT_SYSTEM_AGENT } from "../agents/default-system-agent.ts";
import { createTestProviders } from "../testing/create-test-providers.ts";
import { ModelServices } from "../testing/model-services.ts";
import { findWorkflowModel } from "./find-workflow-model.ts";

it("Workflows ask the provider that the user has chosen, also for a model that is newer than the application", async () => {
  await using services = await ModelServices.start();
  const registry = new AgentRegistry({ providers: createTestProviders(services) });
  await registry.registerAgent({ ...DEFAULT_SYSTEM_AGENT, model: "anthropic/claude-next-9" });
  expect(await findWorkflowModel(registry)).toEqual({ provider: "anthropic", modelId: "claude-next-9" });
});
