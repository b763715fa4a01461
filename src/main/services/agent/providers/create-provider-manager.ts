import { DIContainer } from "../../../core/container/di-container.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import {
  localServerProviderOptions,
  resolveLocalServerConfigStore,
} from "../../model-catalog/local-server/local-server-config-store.ts";
import { getFlagCache } from "../../settings/flag-cache.ts";
import { ProviderManager } from "./provider-manager.ts";

/** The providers over the application's own services. */
export async function createProviderManager(
  announceSending: (provider: string) => void,
): Promise<ProviderManager> {
  const container = DIContainer.getInstance();
  const encryption = container.resolve(ServiceTokens.EncryptionService);
  const userId = getFlagCache().getCurrentUserId();
  const store = resolveLocalServerConfigStore();
  const isServerOn = userId ? await store.getEnabled(userId) : true;
  const serverAddress = userId ? await store.getAddress(userId) : undefined;
  return new ProviderManager(localServerProviderOptions(isServerOn, serverAddress), {
    secrets: container.resolve(ServiceTokens.SecretStore),
    isSecureStorageOpen: () => encryption.isEncryptionAvailable(),
    getFlags: getFlagCache,
    announceSending,
    getSettings: () => findService(ServiceTokens.SettingsSubsystem)?.getStorage(),
    getWorkerPool: () => findService(ServiceTokens.WorkerPoolSubsystem),
    createLocalGemmaModelFactory: async (config) => {
      const gemma = await import("../../local-models/gemma/create-local-gemma-model-factory.ts");
      return gemma.createLocalGemmaModelFactory(config);
    },
  });
}
