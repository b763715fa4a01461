// Starts the application. At each SIGUSR2, a conversation begins with the assistant of every project.
await import("../../src/main/main.ts");
/**
 * Takes the container and the storage classes from the application's own modules once its main
 * module has loaded, then waits for signals. Each signal opens the memory database, lists the
 * agents bound to a project and creates their threads one after the other.
 */
const { DIContainer } = await import("../../src/main/core/container/di-container.ts");
const { ServiceTokens } = await import("../../src/main/core/container/service-tokens.ts");
const { createSystemDatabaseAPI } = await import("../../src/main/database/create-system-database-api.ts");
const { AgentStorage } = await import("../../src/main/services/agent/agents/agent-storage.ts");
const { openMemoryDatabase } = await import("../../src/main/services/agent/memory/open-memory-database.ts");
const { ThreadManager } = await import("../../src/main/services/agent/memory/threads/thread-manager.ts");

process.on("SIGUSR2", async () => {
  const container = DIContainer.getInstance();
  const eventBus = container.resolve(ServiceTokens.CentralEventBus);
  const database = await openMemoryDatabase(container.resolve(ServiceTokens.DatabaseInfra), eventBus);
  const conversations = new ThreadManager(database);
  const agents = await new AgentStorage(createSystemDatabaseAPI()).listAgentsWithProjectBinding();
  for (const { id: agentId, vault_id: vaultId } of agents) {
    await conversations.create({ agentId, vaultId: vaultId!, title: "Which movers to ask" });
  }
  // Comes after the last thread is created, so it can serve as the sign to go on. Without such
  // agents it says 0.
  console.log(`BEGUN: ${agents.length}`);
});
