/*
 * Loads the renewal of the databases on demand, registers its stop and runs it to the end.
 */
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { getRuntimeShutdownBarrier } from "../life/runtime-shutdown-barrier.ts";

/** Has what earlier versions left of deleted conversations overwritten, while the application is used. */
export async function renewDatabases(): Promise<void> {
  const { DatabaseRenewal } = await import("../../database/overwriting/database-renewal.ts");
  const barrier = getRuntimeShutdownBarrier();
  // Asked only after the import, since a shutdown may have begun while it was loading. Nothing is
  // awaited between here and stopFirst, so none can begin unnoticed in between.
  if (barrier.isRunning() || barrier.isComplete()) return;
  const container = DIContainer.getInstance();
  const { connectionManager } = container.resolve(ServiceTokens.DatabaseInfra);
  // Gives the ids of all actions not marked "read". It waits until all are offered, or the list
  // could be short.
  const renewal = new DatabaseRenewal(connectionManager, async () => {
    const registry = container.resolve(ServiceTokens.ActionRegistry);
    await registry.whenAllAreOffered();
    const changing = registry.discover().filter(({ sideEffectClass }) => sideEffectClass !== "read");
    return changing.map(({ id }) => id);
  });
  barrier.stopFirst("database-renewal", () => renewal.stop());
  await renewal.run();
}
