/*
 * Clears the browser's cache and the leftovers in the temporary folders, each on its own, so that
 * one failure does not stop the others. Failures are gathered by target name in one record, and
 * success means that this record stayed empty.
 */
import type { ClearCategoryResult } from "../../../../shared/channels/system.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { deleteOldFiles } from "../../core/platform/delete-old-files.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { createTempDbGuard } from "../../database/vault/awaited-temp-dbs.ts";
import { createSystemFileSystemAPI } from "../../filesystem/api/create-system-file-system-api.ts";
import { messageOf } from "../../libs/message-of.ts";

/** The running application works with what it has put there. What earlier runs have left is of no use any more. */
export const CACHE_TEMP_DIRECTORIES = [
  { name: "temp", path: "app://config/temp" },
  { name: "inventories", path: "app://config/database/temp" },
] as const;

export async function clearCacheAndTempData(): Promise<ClearCategoryResult> {
  const failures: Record<string, string> = {};
  const browserCacheCleared = await clearHttpCache(failures);
  let directoriesDeleted = 0;
  let directoriesSkipped = 0;
  for (const { name, path } of CACHE_TEMP_DIRECTORIES) {
    try {
      const files = createSystemFileSystemAPI();
      // A folder that was never created is counted as skipped and is no failure. One that fails
      // raises neither counter and appears in `failures` alone.
      if (await files.exists(path)) {
        await empty(await files.resolveToPhysicalPath(path));
        directoriesDeleted += 1;
      } else {
        directoriesSkipped += 1;
      }
    } catch (error) {
      failures[name] = messageOf(error);
    }
  }
  // With the cache and the first folder failing, this is `cache, temp`, and the error reads
  // "Failed to clear: cache, temp".
  const failed = Object.keys(failures);
  const targets = ["cache", ...CACHE_TEMP_DIRECTORIES.map(({ name }) => name)];
  return {
    success: failed.length === 0,
    ...(failed.length > 0 && { error: `Failed to clear: ${failed.join(", ")}` }),
    details: { browserCacheCleared, directoriesDeleted, directoriesSkipped, failures, targets },
  };
}

/** Also leaves what search by meaning has not read yet. */
async function empty(folder: string): Promise<void> {
  const { connectionManager } = DIContainer.getInstance().resolve(ServiceTokens.DatabaseInfra);
  const failures: unknown[] = [];
  // `performance.timeOrigin` is the moment this process started, in milliseconds since 1970, so
  // files changed during the current run stay.
  await deleteOldFiles(folder, {
    changedBefore: performance.timeOrigin,
    isAwaited: createTempDbGuard(connectionManager),
    // Collected here and thrown only after the pass. The first one stands for the folder in the
    // caller's record.
    onFailure: (error) => failures.push(error),
  });
  if (failures.length > 0) throw failures[0];
}

async function clearHttpCache(failures: Record<string, string>): Promise<boolean> {
  try {
    // All windows share one cache.
    const window = getPlatformShell()
      .windows.all()
      .find((each) => !each.isDestroyed());
    // Thrown to be caught just below, so a missing window is reported like any other failure of
    // the cache.
    if (!window) throw new Error("No window is open whose cache could be cleared");
    await window.page.clearHttpCache();
    return true;
  } catch (error) {
    failures.cache = messageOf(error);
    return false;
  }
}
