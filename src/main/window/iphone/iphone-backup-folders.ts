import { homedir } from "node:os";
import { join } from "node:path";

/** Where this system keeps the backups of iPhones, whether or not there are any. */
export function getIPhoneBackupFolders(): string[] {
  const home = homedir();
  switch (process.platform) {
    case "darwin":
      return [join(home, "Library/Application Support/MobileSync/Backup")];
    case "win32":
      return [
        join(process.env.APPDATA ?? join(home, "AppData/Roaming"), "Apple Computer/MobileSync/Backup"),
        join(home, "Apple/MobileSync/Backup"),
      ];
    default:
      return [];
  }
}
