import { existsSync } from "node:fs";
import { join } from "node:path";

/**
 * Where the folder of a vault is now. That which the application has given it by itself goes along when the application's
 * folder is taken to another computer, or to a user of another name. In a copy, that of the original may still be there,
 * and nothing may happen to it.
 */
export function findPresentFolder(appDataPath: string, vaultId: string, storedPath: string): string {
  const ownPath = join(appDataPath, "vaults-data", vaultId);
  const [folder, parent] = storedPath.split(/[\\/]/).reverse();
  const wasOwn = folder === vaultId && parent === "vaults-data";
  if (!wasOwn || !existsSync(ownPath)) return storedPath;
  return existsSync(storedPath) && !liesInApplicationFolder(storedPath) ? storedPath : ownPath;
}

/** People also move such a folder to a drive, with its name, and choose it there. */
function liesInApplicationFolder(vaultFolder: string): boolean {
  return existsSync(join(vaultFolder, "..", "..", "config", "database"));
}
