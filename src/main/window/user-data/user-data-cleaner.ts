import type { ClearCategoryResult, ClearUserDataResult } from "../../../../shared/channels/system.ts";
import {
  CLEAR_DATA_CATEGORIES,
  type ClearDataCategory,
} from "../../../../shared/user-data/clear-data-categories.ts";
import { getCommonUserPath } from "../../core/platform/common-user-path.ts";
import { rmdirWithRetry } from "../../core/platform/delete-with-retry.ts";
import { messageOf } from "../../libs/message-of.ts";
import { deleteData } from "../handlers/system/delete-data.ts";
import type { VaultsClearing } from "./clear-vaults-data.ts";
import { refuseLinkedFolder } from "./discarded-data.ts";
import { keepWorkFromBeginning } from "./keep-work-from-beginning.ts";

const OPERATIONS: Readonly<Record<ClearDataCategory, () => Promise<ClearCategoryResult>>> = {
  agents: async () => (await import("./clear-agents-data.ts")).clearAgentsData(),
  vaults: async () => (await import("./clear-vaults-data.ts")).clearVaultsData(),
  userProfile: async () => (await import("./clear-user-profile-data.ts")).clearUserProfileData(),
  activityLog: async () => (await import("./clear-activity-log-data.ts")).clearActivityLogData(),
  cacheAndTemp: async () => (await import("./clear-cache-and-temp-data.ts")).clearCacheAndTempData(),
  secretsAndTokens: async () => (await import("./clear-secrets-data.ts")).clearSecretsData(),
  settingsAndPreferences: async () => (await import("./clear-settings-data.ts")).clearSettingsData(),
};

/** Clears the user's data by category. What it shuts down for that, but for the assistant, starts again only with the application. */
export class UserDataCleaner {
  /** Checks the request itself, and never fails. */
  async clearUserData(request: unknown): Promise<ClearUserDataResult> {
    const { categories } = Object(request) as { categories?: unknown };
    if (!Array.isArray(categories)) {
      const refusal = { success: false, error: "Invalid request: categories must be an array" };
      return { success: false, results: { agents: refusal } };
    }
    const chosen = CLEAR_DATA_CATEGORIES.filter((category) => categories.includes(category));
    const isEverything = chosen.length === CLEAR_DATA_CATEGORIES.length;
    const result = await (isEverything ? clearEverything() : this.#clearEach(chosen));
    if (result.restartRequired && !result.success) await keepWorkFromBeginning();
    return result;
  }

  async clearCategory(category: string): Promise<ClearCategoryResult> {
    if (Object.hasOwn(OPERATIONS, category)) return OPERATIONS[category as ClearDataCategory]();
    return { success: false, error: `Unknown category: ${category}` };
  }

  async #clearEach(categories: readonly ClearDataCategory[]): Promise<ClearUserDataResult> {
    const results: Record<string, ClearCategoryResult> = {};
    let restartRequired = false;
    for (const category of categories) {
      try {
        const result = await this.clearCategory(category);
        results[category] = result;
        restartRequired ||= needsRestart(category, result);
      } catch (error) {
        const reason = `Unexpected error clearing ${category}: ${messageOf(error)}`;
        results[category] = { success: false, error: reason };
      }
    }
    return { success: Object.values(results).every(({ success }) => success), results, restartRequired };
  }
}

/** Most categories stop what works with their data, also when they fail afterwards. */
function needsRestart(category: ClearDataCategory, { details }: ClearCategoryResult): boolean {
  return category === "vaults" ? details?.restartRequired === true : category !== "cacheAndTemp";
}

/** All in one go: the vaults with their folders, then everything that the application keeps itself. */
async function clearEverything(): Promise<ClearUserDataResult> {
  let vaults: VaultsClearing | undefined;
  try {
    await refuseLinkedFolder(getCommonUserPath("config"));
    const { clearVaultsData } = await import("./clear-vaults-data.ts");
    vaults = await clearVaultsData();
    if (!vaults.success) {
      const error = "Select All stopped before config wipe because vault cleanup did not complete.";
      const blocked = { success: false, error, details: { blockedBy: "vaults" } };
      return answerForAll(vaults, blocked, vaults.details.restartRequired);
    }
    await deleteData("all");
    // What was still being written when its service stopped may have made its folder anew.
    await rmdirWithRetry(getCommonUserPath("config"));
    return answerForAll(vaults, { success: true }, true);
  } catch (error) {
    const failure = { success: false, error: `Select All failed: ${messageOf(error)}` };
    return answerForAll(vaults, failure, vaults !== undefined);
  }
}

/** The vaults tell of themselves, if they got so far; what became of the others is the same for each. */
function answerForAll(
  vaults: VaultsClearing | undefined,
  others: ClearCategoryResult,
  restartRequired: boolean,
): ClearUserDataResult {
  const results = CLEAR_DATA_CATEGORIES.map((category) => {
    const result = category === "vaults" && vaults ? vaults : others;
    return [category, { ...result, details: { ...result.details, selectAll: true } }];
  });
  return { success: others.success, results: Object.fromEntries(results), restartRequired };
}
