/*
 * Keeps the two settings as separate entries in a user's preferences and turns them into options
 * for the provider manager. What is read goes through a schema, so that a missing or malformed
 * entry gives the default instead of an error. The store works on whatever settings storage it is
 * handed; the resolver takes that of the settings subsystem or, failing that, makes one over the
 * database.
 */
import { z } from "zod";
import { DIContainer } from "../../../core/container/di-container.ts";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { SettingsStorage } from "../../../database/storage/settings-storage.ts";

export const LOCAL_SERVER_PREFERENCE_KEY = "local-server";
const ADDRESS_PREFERENCE_KEY = "local-server-address";

const StoredSwitchSchema = z.object({ enabled: z.boolean() });
/**
 * Refuses null and the empty text, both of which then read as no address.
 */
const StoredAddressSchema = z.string().min(1);

/** Each user's switch of the model server on this computer, and where it answers. */
export interface LocalServerConfigStore {
  /** True for a user who never touched it. */
  getEnabled(userId: string): Promise<boolean>;
  setEnabled(userId: string, enabled: boolean): Promise<void>;
  /** Undefined for a user who never gave one. */
  getAddress(userId: string): Promise<string | undefined>;
  setAddress(userId: string, address: string | undefined): Promise<void>;
}

export function createLocalServerConfigStore(
  settings: Pick<SettingsStorage, "getUserSettings" | "updateUserSettings">,
): LocalServerConfigStore {
  return {
    async getEnabled(userId) {
      const stored = (await settings.getUserSettings(userId))?.preferences[LOCAL_SERVER_PREFERENCE_KEY];
      // A value such as "off" or { enabled: "no" } fails the schema and so counts as on.
      return StoredSwitchSchema.safeParse(stored).data?.enabled ?? true;
    },
    async setEnabled(userId, enabled) {
      // Hands over this one entry, so updateUserSettings has to merge it with the stored
      // preferences for the others to survive.
      await settings.updateUserSettings(userId, {
        preferences: { [LOCAL_SERVER_PREFERENCE_KEY]: { enabled } },
      });
    },
    async getAddress(userId) {
      const stored = (await settings.getUserSettings(userId))?.preferences[ADDRESS_PREFERENCE_KEY];
      return StoredAddressSchema.safeParse(stored).data;
    },
    async setAddress(userId, address) {
      // Clearing writes null, because a key with undefined would be lost in JSON and couldn't
      // replace an old address.
      await settings.updateUserSettings(userId, {
        preferences: { [ADDRESS_PREFERENCE_KEY]: address ?? null },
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
export function localServerProviderOptions(
  enabled: boolean,
  baseUrl?: string,
): { localServer?: { enabled: boolean; baseUrl?: string } } {
  // An address is passed on even while the server is off. On without an address sets nothing at
  // all.
  if (baseUrl) return { localServer: { enabled, baseUrl } };
  return enabled ? {} : { localServer: { enabled } };
}
