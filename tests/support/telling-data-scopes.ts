// Starts the application. At each SIGUSR2, it tells which actions are kept to datastores by a field of their input.
await import("../../src/main/main.ts");
const { DIContainer } = await import("../../src/main/core/container/di-container.ts");
const { ServiceTokens } = await import("../../src/main/core/container/service-tokens.ts");

process.on("SIGUSR2", async () => {
  const registry = DIContainer.getInstance().resolve(ServiceTokens.ActionRegistry);
  await registry.whenAllAreOffered();
  const policies = registry.discover().map(({ id, dataScope }) => [id, dataScope] as const);
  const narrowed = policies.filter(([, dataScope]) => dataScope?.kind === "datastore-predicate");
  console.log(`NARROWED: ${JSON.stringify(Object.fromEntries(narrowed))}`);
});
