/*
 * Chooses between two possible backup folders, reaching the disk through the given
 * `FileSystemInterface`. A folder that exists alone wins at once; if both exist, their subfolders
 * decide.
 */
import { join } from "node:path";
import type { FileSystemInterface } from "./file-system-interface.ts";

/** The folder in which iTunes, from the web or from the store, keeps iPhone backups on Windows; "" for none. */
export async function getWindowsIPhoneBackupLocation(files: FileSystemInterface): Promise<string> {
  const fromWeb = join(files.getOsAppDataPath(), "Apple Computer/MobileSync/Backup");
  const fromStore = join(files.getOsHomeUserPath(), "Apple/MobileSync/Backup");
  const [hasWeb, hasStore] = await Promise.all([
    files.checkIfFileOrFolderExists(fromWeb),
    files.checkIfFileOrFolderExists(fromStore),
  ]);
  // A single existing folder is returned without a look inside, even if it is empty.
  if (!hasWeb || !hasStore) return hasWeb ? fromWeb : hasStore ? fromStore : "";

  const [webBackups, storeBackups] = await Promise.all([
    listFolders(files, fromWeb),
    listFolders(files, fromStore),
  ]);
  // Both folders exist from here on. If neither has subfolders, the one from the store is
  // returned.
  if (storeBackups.length === 0) return webBackups.length > 0 ? fromWeb : fromStore;
  if (webBackups.length === 0) return fromStore;
  if (await holdsManifest(files, webBackups)) return fromWeb;
  // Reached when both have subfolders and no `Manifest.db` was found on the web side, which is
  // asked first.
  return (await holdsManifest(files, storeBackups)) ? fromStore : "";
}

async function listFolders(files: FileSystemInterface, path: string): Promise<string[]> {
  const entries = await files.getContentsOfFolder(path);
  return files.filterFileFolderItems(entries, { isDirectory: true }).map((folder) => folder.path);
}

async function holdsManifest(files: FileSystemInterface, folders: readonly string[]): Promise<boolean> {
  for (const folder of folders) {
    if (await files.checkIfFileOrFolderExists(join(folder, "Manifest.db"))) return true;
  }
  return false;
}
