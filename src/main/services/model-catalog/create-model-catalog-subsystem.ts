/*
 * Wires the model catalogue together from services in the container. The sources feed a raw
 * catalogue, the curation service lays each user's choices over it, and the subsystem joins this
 * service to the event bus. Encryption matters twice: the sources ask whether it is available, and
 * its opening later triggers a refresh.
 */
import type { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { SettingsStorage } from "../../database/storage/settings-storage.ts";
import type { PreferenceGateway } from "./curation/model-catalog-curation-store.ts";
import { ModelCatalogService } from "./curation/model-catalog-service.ts";
import { ModelCatalogSubsystem } from "./model-catalog-subsystem.ts";
import { RawModelCatalogService } from "./raw-model-catalog-service.ts";
import { LocalModelSource } from "./sources/local-model-source.ts";
import { createSourceResolver } from "./sources/resolve-catalog-sources.ts";

const CURATION_PREFERENCE = "modelCatalog.curation";

/** The catalogue over the application's own services. */
export function createModelCatalogSubsystem(container: DIContainer): ModelCatalogSubsystem {
  const encryption = container.resolve(ServiceTokens.EncryptionService);
  // The same instance serves as a source and reports through hasChanged, so the raw catalogue
  // hears of changes in the very source it lists.
  const local = new LocalModelSource(container);
  const resolveSources = createSourceResolver({
    container,
    local,
    secrets: container.resolve(ServiceTokens.SecretStore),
    // Passed as a function because the answer can change after start: storage that is closed now
    // may be open at the next call.
    isSecureStorageOpen: () => encryption.isEncryptionAvailable(),
  });
  const settings = container.resolve(ServiceTokens.SettingsSubsystem).getStorage();
  const catalogService = new RawModelCatalogService(resolveSources, () => local.hasChanged());
  const service = new ModelCatalogService({
    catalogService,
    preferenceGatewayFactory: (userId) => createPreferenceGateway(settings, userId),
  });
  const subsystem = new ModelCatalogSubsystem(container.resolve(ServiceTokens.CentralEventBus), { service });
  // Until then the catalogue holds what we know of the providers, which can't be asked without their keys.
  void encryption.whenEncryptionAvailable().then(() => {
    // A catalogue that is not in use has nothing to replace, so the refresh is left out.
    if (catalogService.isInUse) return subsystem.refreshOnAuthChange("secure storage opened");
  });
  return subsystem;
}

function createPreferenceGateway(
  settings: Pick<SettingsStorage, "getUserSettings" | "updateUserSettings">,
  userId: string,
): PreferenceGateway {
  return {
    // A user without settings gives undefined, which the reader of the curation has to accept.
    read: async () => (await settings.getUserSettings(userId))?.preferences[CURATION_PREFERENCE],
    write: async (curation) => {
      await settings.updateUserSettings(userId, { preferences: { [CURATION_PREFERENCE]: curation } });
    },
  };
}
