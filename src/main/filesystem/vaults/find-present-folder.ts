import { existsSync } from "node:fs";
import { join } from "node:path";

/**
 * Where the folder of a vault is now. That which the application has given it by itself goes along when the application's
 * folder is taken to another computer, or to a user of another name; one that a person has chosen never does. Where the
 * application's folder lay before tells them apart. Nobody may know that any more.
 */
export function findPresentFolder(
  appDataPath: string,
  vaultId: string,
  storedPath: string,
  formerAppDataPath?: string,
): string {
  const ownPath = join(appDataPath, "vaults-data", vaultId);
  const wasOwn = formerAppDataPath
    ? namesOf(storedPath) === namesOf(`${formerAppDataPath}/vaults-data/${vaultId}`)
    : namesOf(storedPath).endsWith(`/vaults-data/${vaultId}`) && !isChosenCopy(storedPath);
  // Its files may still be on their way. At the next start, nobody would know any more that it was its own.
  const isComing = formerAppDataPath !== undefined && !existsSync(storedPath);
  return wasOwn && (isComing || existsSync(ownPath)) ? ownPath : storedPath;
}

/** It may come from another system. */
const namesOf = (path: string): string => path.split(/[\\/]+/).join("/");

/** People also move such a folder to a drive, with its name, and choose it there. */
function isChosenCopy(vaultFolder: string): boolean {
  return existsSync(vaultFolder) && !existsSync(join(vaultFolder, "..", "..", "config", "database"));
}
