import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { IPhoneBackupInfo } from "../../../../shared/channels/iphone-backup.ts";
import { isEncryptedBackup, readBackupInfoPlist } from "./backup-info-plist.ts";
import { getIPhoneBackupFolders } from "./iphone-backup-folders.ts";

/** The backups on this computer, one of each device, the newest first. */
export async function listIPhoneBackups(): Promise<IPhoneBackupInfo[]> {
  const newest = new Map<string, IPhoneBackupInfo>();
  for (const folder of getIPhoneBackupFolders()) {
    for await (const backup of readBackups(folder)) {
      const known = newest.get(backup.udid);
      if (!known || timeOf(backup) > timeOf(known)) newest.set(backup.udid, backup);
    }
  }
  return [...newest.values()].sort((one, other) => timeOf(other) - timeOf(one) || 0);
}

async function* readBackups(folder: string): AsyncGenerator<IPhoneBackupInfo> {
  // Most computers have no such folder, and some don't let us look into it.
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    const path = join(folder, entry.name);
    if (!entry.isDirectory() || !existsSync(join(path, "Manifest.db"))) continue;
    const info = await readBackupInfoPlist(join(path, "Info.plist"));
    if (!info) continue;
    const isEncrypted = info.isEncrypted || (await isEncryptedBackup(path));
    yield { path, ...info, isEncrypted, deviceType: formatDeviceType(info.deviceType), udid: entry.name };
  }
}

/** Nobody knows a device as "iPhone14,5". */
function formatDeviceType(deviceType: string): string {
  return deviceType.replace(/^(iPhone|iPad|iPod)\d+,\d+$/, "$1");
}

function timeOf({ lastBackupDate }: IPhoneBackupInfo): number {
  return Date.parse(lastBackupDate) || Number.NEGATIVE_INFINITY;
}
