// Starts the application. At each SIGUSR2, the default agent and one of a project want to send a letter.
import { z } from "zod";

// Each awaited import is complete before the next begins, so main.ts has been evaluated before the
// container is asked for its registry.
await import("../../src/main/main.ts");
const { DIContainer } = await import("../../src/main/core/container/di-container.ts");
const { ServiceTokens } = await import("../../src/main/core/container/service-tokens.ts");
const { createSystemDatabaseAPI } = await import("../../src/main/database/create-system-database-api.ts");
const { agentContext } = await import("../../src/main/database/testing/test-contexts.ts");
const { defineAction } = await import("../../src/main/services/action-registry/define-action.ts");
const { DEFAULT_AGENT_ID } = await import("../../src/main/services/agent/agents/agent-configuration.ts");
const { AgentStorage } = await import("../../src/main/services/agent/agents/agent-storage.ts");

const registry = DIContainer.getInstance().resolve(ServiceTokens.ActionRegistry);
// Sending does nothing but print a line. Whoever collects the application's output can tell from
// it whether a letter went out.
registry.register(
  defineAction({
    id: "post.send",
    name: "Send Letter",
    description: "Send a letter",
    domain: "post",
    hitl: { agent: "required" },
    sideEffectClass: "write",
    inputSchema: z.object({ to: z.string() }),
    outputSchema: z.object({}),
    buildApprovalPayload: ({ to }) => ({ action: "Send Letter", inputSummary: [{ label: "To", value: to }] }),
    async execute({ to }) {
      console.log(`SENT to ${to}`);
      return {};
    },
  }),
);

process.on("SIGUSR2", async () => {
  const database = createSystemDatabaseAPI();
  // There must be a vault before the signal comes; with several, the first row counts.
  const { id: vaultId } = database.get("actors.db").get<{ id: string }>("SELECT id FROM vaults")!;
  const storage = new AgentStorage(database);
  const id = `project:${vaultId}:7`;
  // The id is the same at every signal, so a later one finds the agent that an earlier one has
  // stored and doesn't insert it twice.
  if (!(await storage.getAgent(id))) {
    await storage.insertProjectAgent({ id, name: "Moving", vaultId, projectId: 7 });
  }
  // Both start together, so the second letter doesn't wait until the first is decided.
  await Promise.all([send(vaultId, DEFAULT_AGENT_ID, "Bo"), send(vaultId, id, "Cy")]);
});

async function send(vaultId: string, agentId: string, to: string): Promise<void> {
  const agent = agentContext("trusted", vaultId);
  // The two contexts are made alike; only the actor's id tells the registry which agent is asking.
  agent.updateWithProducer((state) => {
    state.actorId = agentId;
  });
  // A letter that goes out prints SENT from within the action. A result without success prints
  // KEPT with its error instead.
  const result = await registry.invoke("post.send", { to }, agent, { surface: "in-app" });
  if (!result.success) console.log(`KEPT from ${to}: ${JSON.stringify(result.error)}`);
}
