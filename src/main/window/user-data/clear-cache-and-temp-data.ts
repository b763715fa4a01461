import type { ClearCategoryResult } from "../../../../shared/channels/system.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { createSystemFileSystemAPI } from "../../filesystem/api/create-system-file-system-api.ts";
import { messageOf } from "../../libs/message-of.ts";

/** Nothing in them is missed: whoever needs one creates it anew. */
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
      if (await files.exists(path)) {
        await files.deleteDirectory(path, { recursive: true });
        directoriesDeleted += 1;
      } else {
        directoriesSkipped += 1;
      }
    } catch (error) {
      failures[name] = messageOf(error);
    }
  }
  const failed = Object.keys(failures);
  const targets = ["cache", ...CACHE_TEMP_DIRECTORIES.map(({ name }) => name)];
  return {
    success: failed.length === 0,
    ...(failed.length > 0 && { error: `Failed to clear: ${failed.join(", ")}` }),
    details: { browserCacheCleared, directoriesDeleted, directoriesSkipped, failures, targets },
  };
}

async function clearHttpCache(failures: Record<string, string>): Promise<boolean> {
  try {
    // All windows share one cache.
    const window = getPlatformShell()
      .windows.all()
      .find((each) => !each.isDestroyed());
    if (!window) throw new Error("No window is open whose cache could be cleared");
    await window.page.clearHttpCache();
    return true;
  } catch (error) {
    failures.cache = messageOf(error);
    return false;
  }
}
