import { z } from "zod";
import { DIContainer } from "../../../core/container/di-container.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { SettingsStorage } from "../../../database/storage/settings-storage.ts";

export const LOCAL_SERVER_PREFERENCE_KEY = "local-server";

const StoredSwitchSchema = z.object({ enabled: z.boolean() });

/** Each user's switch of the model server on this computer. */
export interface LocalServerConfigStore {
  /** True for a user who never touched it. */
  getEnabled(userId: string): Promise<boolean>;
  setEnabled(userId: string, enabled: boolean): Promise<void>;
}

export function createLocalServerConfigStore(
  settings: Pick<SettingsStorage, "getUserSettings" | "updateUserSettings">,
): LocalServerConfigStore {
  return {
    async getEnabled(userId) {
      const stored = (await settings.getUserSettings(userId))?.preferences[LOCAL_SERVER_PREFERENCE_KEY];
      return StoredSwitchSchema.safeParse(stored).data?.enabled ?? true;
    },
    async setEnabled(userId, enabled) {
      await settings.updateUserSettings(userId, {
        preferences: { [LOCAL_SERVER_PREFERENCE_KEY]: { enabled } },
      });
    },
  };
}

export function resolveLocalServerConfigStore(): LocalServerConfigStore {
  return createLocalServerConfigStore(
    findService(ServiceTokens.SettingsSubsystem)?.getStorage() ??
      new SettingsStorage(DIContainer.getInstance().resolve(ServiceTokens.DatabaseInfra)),
  );
}

/** For the provider manager: switched off, it neither looks for the server nor registers it. */
export function localServerProviderOptions(enabled: boolean): { localServer?: { enabled: false } } {
  return enabled ? {} : { localServer: { enabled: false } };
}
