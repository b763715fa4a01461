/*
 * Works out from a user's stored settings whether the utility model may run and with which file.
 * The checks go from storage to feature flag to model path, and the first that fails decides the
 * error code. Failures of the storage are turned into results as well, so callers can branch on ok
 * and the code instead of catching errors.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { SettingsStorage, UserSettingsInfo } from "../../../database/storage/settings-storage.ts";
import { messageOf } from "../../../libs/message-of.ts";

export interface LocalUtilitySettingsAccess {
  readonly getSettingsStorage: () => Pick<SettingsStorage, "getUserSettings"> | undefined;
  readonly logger?: Pick<NamedLogger, "warn"> | undefined;
}

export type LocalUtilitySettings =
  | { readonly ok: true; readonly modelPath: string }
  | {
      readonly ok: false;
      readonly error: {
        readonly code: "settings-unavailable" | "feature-disabled" | "model-not-configured";
        readonly message: string;
      };
    };

const NO_STORAGE = "Settings storage is not available";

/** Whether a user has switched the utility model on, and which file it is. */
export async function resolveLocalUtilitySettings(
  { getSettingsStorage, logger }: LocalUtilitySettingsAccess,
  userId: string,
  storageWarning = "Failed to resolve settings storage for local utility action",
): Promise<LocalUtilitySettings> {
  let storage: ReturnType<typeof getSettingsStorage>;
  try {
    storage = getSettingsStorage();
  } catch (error) {
    // Logged and not rethrown: storage stays undefined, and the next check turns that into a
    // refusal.
    logger?.warn(storageWarning, { error: messageOf(error) });
  }
  if (!storage) return refuse("settings-unavailable", NO_STORAGE);
  let settings: UserSettingsInfo | undefined;
  try {
    settings = await storage.getUserSettings(userId);
  } catch (error) {
    // An error without a message falls back to the general text, so the user doesn't see an empty
    // one.
    return refuse("settings-unavailable", messageOf(error) || NO_STORAGE);
  }
  // Missing settings, a missing flag and values other than true count as switched off.
  if (settings?.featureFlags["local-gguf-utility-enabled"] !== true) {
    return refuse("feature-disabled", "Enable the local utility model before running Utility");
  }
  const modelPath = settings.preferences["local-gguf-utility-model-path"];
  if (typeof modelPath !== "string" || modelPath.trim() === "") {
    return refuse("model-not-configured", "Choose a utility GGUF model before running Utility");
  }
  return { ok: true, modelPath };
}

function refuse(
  code: Extract<LocalUtilitySettings, { ok: false }>["error"]["code"],
  message: string,
): LocalUtilitySettings {
  return { ok: false, error: { code, message } };
}
