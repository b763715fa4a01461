/*
 * Starts the removal of stored texts for all registered vaults and gives it a way to notice that
 * the application is shutting down.
 */
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { listRegisteredVaults } from "../../database/vault/upgrade/scan-vault-databases.ts";
import { getRuntimeShutdownBarrier } from "../life/runtime-shutdown-barrier.ts";

/** Has what earlier versions have stored beside the vectors of all vaults taken out, while the application is used. */
export async function forgetTextsOfVectors(): Promise<void> {
  const { forgetStoredTexts } = await import("../../services/embeddings/operation/forget-stored-texts.ts");
  const barrier = getRuntimeShutdownBarrier();
  // True during the shutdown and after it, so work doesn't resume once the barrier is done.
  const isStopped = () => barrier.isRunning() || barrier.isComplete();
  // The shutdown may have begun while the module was loading. Checking before anything is resolved
  // avoids touching services that are being closed.
  if (isStopped()) return;
  const container = DIContainer.getInstance();
  const { connectionManager } = container.resolve(ServiceTokens.DatabaseInfra);
  const vaults = listRegisteredVaults(connectionManager.locateDatabase("actors.db"));
  const workerPool = container.resolve(ServiceTokens.WorkerPoolSubsystem);
  const vaultIds = vaults.map(({ id }) => id);
  await forgetStoredTexts(vaultIds, { connectionManager, workerPool, isStopped });
}
