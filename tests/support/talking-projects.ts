// Starts the application. At each SIGUSR2, somebody begins to talk with the assistant of the first project.
await import("../../src/main/main.ts");
const { DIContainer } = await import("../../src/main/core/container/di-container.ts");
const { ServiceTokens } = await import("../../src/main/core/container/service-tokens.ts");
const { openMemoryDatabase } = await import("../../src/main/services/agent/memory/open-memory-database.ts");
const { ThreadManager } = await import("../../src/main/services/agent/memory/threads/thread-manager.ts");

const VAULT = "vault-1";

process.on("SIGUSR2", async () => {
  const container = DIContainer.getInstance();
  const eventBus = container.resolve(ServiceTokens.CentralEventBus);
  const database = await openMemoryDatabase(container.resolve(ServiceTokens.DatabaseInfra), eventBus);
  const conversation = { agentId: `project:${VAULT}:1`, vaultId: VAULT, title: "Which movers to ask" };
  await new ThreadManager(database).create(conversation);
  console.log("BEGUN");
});
