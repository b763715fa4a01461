import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { ClearCategoryResult } from "../../../../shared/channels/system.ts";
import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { createSystemDatabaseAPI } from "../../database/create-system-database-api.ts";
import { LEFT_OUT_PREFERENCE } from "../../services/embeddings/operation/left-out-datastores.ts";
import { resetSettings } from "../../services/settings/reset-settings.ts";
import { SettingsService } from "../../services/settings/settings-service.ts";
import {
  changeActorRows,
  closeOwnDatabase,
  deleteOwnDatabase,
  locateDatabase,
  settle,
} from "./application-databases.ts";
import { attemptStep, type ClearingDetails, clearWithDetails } from "./clearing-details.ts";
import { shutDownIfBound } from "./shut-down-if-bound.ts";

const DATABASE = "settings.db";
const SETTINGS = {
  token: ServiceTokens.SettingsSubsystem,
  name: "SettingsSubSystem",
  key: "settingsService",
};
const PROGRAMS = {
  token: ServiceTokens.ExternalAgentRuntimeSubsystem,
  name: "ExternalAgentRuntimeSubsystem",
  key: "externalAgents",
};

/** What the user has agreed to send to programs and services of others. */
const CONSENT_FILES = ["external-agent/consents.json", "augmentation/egress-consent.json"];

/**
 * Deletes what was set and allowed. What was forbidden stays so: nobody who deletes settings wants anything to be read, sent
 * or paid for that was not before.
 */
export function clearSettingsData(): Promise<ClearCategoryResult> {
  return clearWithDetails("settings data", async (details) => {
    const errors: string[] = [];
    // First: whatever fails after them, nothing is allowed any more.
    await attemptStep(errors, "Failed to delete consents", () => deleteConsents(details));
    await attemptStep(errors, "Failed to delete what agents may do", deleteApprovals);
    await shutDownIfBound(SETTINGS, details, (settings) => settings.shutdown());
    await closeOwnDatabase(DATABASE, details);
    await attemptStep(errors, "Failed to delete settings", () => deleteGlobalSettings(details));
    await attemptStep(errors, "Failed to delete the settings of users", () => {
      details.userSettingsRowsDeleted = deleteUserSettings();
    });
    return { success: errors.length === 0, ...(errors.length > 0 && { error: errors.join("; ") }) };
  });
}

async function deleteConsents(details: ClearingDetails): Promise<void> {
  // Programs that still start would go on by what was allowed.
  await findService(ServiceTokens.ActionRegistry)?.whenAllAreOffered();
  await shutDownIfBound(PROGRAMS, details, (programs) => programs.shutdown());
  for (const file of CONSENT_FILES) await rm(join(getCommonUserPath("config"), file), { force: true });
  await findService(ServiceTokens.AugmentationSubsystem)?.readConsentsAnew();
}

/** From now on agents ask again. What can't be read is kept, as it may forbid something. */
async function deleteApprovals(): Promise<void> {
  const changed = createSystemDatabaseAPI()
    .get("actors.db")
    .all<{ id: string }>(
      `UPDATE agents SET autonomy_memory = NULL, action_policies = CASE
         WHEN json_valid(action_policies) THEN (
           SELECT nullif(json_group_object(key, value), '{}') FROM json_each(action_policies) WHERE value <> 'allow')
         ELSE action_policies END
       WHERE autonomy_memory IS NOT NULL OR action_policies IS NOT NULL RETURNING id`,
    );
  const agents = findService(ServiceTokens.AgentService);
  for (const { id } of changed) await agents?.removeProjectAgentById?.(id);
}

/** The limits on spending stay. */
async function deleteGlobalSettings(details: ClearingDetails): Promise<void> {
  const path = locateDatabase(DATABASE);
  await settle();
  if (existsSync(path)) resetSettings(path);
  const error = await deleteOwnDatabase(DATABASE, details, "settingsDb");
  if (error !== undefined) throw new Error(error);
  // It takes over the limits, and deletes the old files.
  new SettingsService();
}

/** What is switched off stays off, and sources that search by meaning leaves out stay left out. */
function deleteUserSettings(): number {
  return changeActorRows(
    `UPDATE user_settings SET
       feature_flags = (SELECT json_group_object(key, json('false'))
         FROM json_each(iif(json_valid(feature_flags), feature_flags, '{}')) WHERE type = 'false'),
       preferences = json_object(?, json(coalesce(iif(json_valid(preferences), preferences, '{}') -> ?, '[]')))`,
    LEFT_OUT_PREFERENCE,
    LEFT_OUT_PREFERENCE,
  );
}
