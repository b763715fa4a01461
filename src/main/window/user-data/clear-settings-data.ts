import type { ClearCategoryResult } from "../../../../shared/channels/system.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { messageOf } from "../../libs/message-of.ts";
import { closeOwnDatabase, deleteActorRows, deleteOwnDatabase } from "./application-databases.ts";
import { type ClearingDetails, clearWithDetails } from "./clearing-details.ts";
import { shutDownIfBound } from "./shut-down-if-bound.ts";

const DATABASE = "settings.db";
const SERVICE = { token: ServiceTokens.SettingsSubsystem, name: "SettingsSubSystem", key: "settingsService" };

export function clearSettingsData(): Promise<ClearCategoryResult> {
  return clearWithDetails("settings data", async (details) => {
    await shutDownIfBound(SERVICE, details, (settings) => settings.shutdown());
    await closeOwnDatabase(DATABASE, details);
    const databaseError = await deleteOwnDatabase(DATABASE, details, "settingsDb");
    const rowError = deleteUserSettings(details);
    const error = databaseError ?? rowError;
    return error === undefined ? { success: true } : { success: false, error };
  });
}

function deleteUserSettings(details: ClearingDetails): string | undefined {
  try {
    details.userSettingsRowsDeleted = deleteActorRows("DELETE FROM user_settings");
    return undefined;
  } catch (error) {
    const reason = messageOf(error);
    details.userSettingsRowsDeleteError = reason;
    return reason;
  }
}
