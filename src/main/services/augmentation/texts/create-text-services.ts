import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { getUserDataPath } from "../../../core/platform/common-user-path.ts";
import { createSystemDatabaseAPI } from "../../../database/create-system-database-api.ts";
import { openExpenses } from "../../agent/usage/open-expenses.ts";
import { getFlagCache } from "../../settings/flag-cache.ts";
import type { TextServices } from "./text-services.ts";

type Host = Pick<TextServices, "publishBlocksInvalidation" | "eventBus" | "logger"> & {
  readonly connect: (vaultId: string) => ReturnType<Awaited<ReturnType<TextServices["openVault"]>>>;
};

/** The application's own. */
export function createTextServices({ connect, ...host }: Host): TextServices {
  return {
    ...host,
    openVault: async (vaultId) => {
      const vaults = findService(ServiceTokens.VaultSubsystem);
      const isThere =
        vaults && !vaults.isBeingDeleted(vaultId) && (await vaults.getVaultService().getVaultInfo(vaultId));
      if (!isThere) throw new Error("Active vault database is unavailable for augmentation resolution");
      return () => connect(vaultId);
    },
    getActiveVaultId: () => findService(ServiceTokens.VaultSubsystem)?.getActiveVaultId() ?? undefined,
    getUserId: () => getFlagCache().getCurrentUserId() ?? undefined,
    getSettingsStorage: () => findService(ServiceTokens.SettingsSubsystem)?.getStorage(),
    getWorkerPool: () => findService(ServiceTokens.WorkerPoolSubsystem),
    getJobs: () => findService(ServiceTokens.ActionWorkRuntime)?.store,
    getProviders: async () => {
      // Interrupted work goes on while the agents, who have them, still start.
      await findService(ServiceTokens.ActionRegistry)?.whenAllAreOffered();
      return (await findService(ServiceTokens.AgentService)?.getAgentRegistry?.())?.getProviderManager();
    },
    openExpenses: () => openExpenses(createSystemDatabaseAPI()),
    getConfigFolder: getUserDataPath,
  };
}
