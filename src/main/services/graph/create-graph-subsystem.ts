import type { DIContainer } from "../../core/container/di-container.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { vaultDatabaseNames } from "../../database/vault-names.ts";
import { VaultQueryThreads } from "../vault-query/vault-query-threads.ts";
import { createGraphConfig } from "./graph-config.ts";
import { createGraphEventBridge } from "./graph-event-bridge.ts";
import { GraphSubsystem } from "./graph-subsystem.ts";
import { readVaultSalt } from "./identity/vault-salt.ts";
import { GraphProjectionJobs } from "./jobs/graph-projection-jobs.ts";
import { ProjectedDatastores } from "./jobs/projected-datastores.ts";

export function createGraphSubsystem(container: DIContainer, isProjectionEnabled: boolean): GraphSubsystem {
  const database = container.resolve(ServiceTokens.DatabaseInfra);
  const { connectionManager } = database;
  const getVaultDb = (vaultId: string) => connectionManager.getConnection(vaultDatabaseNames(vaultId).blocks);
  const projected = new ProjectedDatastores(getVaultDb);
  return new GraphSubsystem({
    config: createGraphConfig({ projection: { enabled: isProjectionEnabled } }),
    eventBus: createGraphEventBridge(container.resolve(ServiceTokens.CentralEventBus)),
    tempDbs: container.resolve(ServiceTokens.TempDbConsumerRegistry),
    projected,
    jobs: new GraphProjectionJobs({
      host: container.resolve(ServiceTokens.AugmentationSubsystem),
      projected,
    }),
    threads: new VaultQueryThreads(database),
    getVaultDb,
    loadVaultSalt(vaultId) {
      const salt = readVaultSalt(getVaultDb(vaultId));
      if (salt) return salt;
      throw new Error(
        `Graph vault_salt missing for vault ${vaultId}. Run createGraphSchema() before resolving graph identities.`,
      );
    },
    getCurrentVaultId: () => findService(ServiceTokens.VaultSubsystem)?.getActiveVaultId() ?? null,
  });
}
