import { readFile } from "node:fs/promises";
import { join } from "node:path";

export interface BackupInfo {
  readonly deviceName: string;
  readonly deviceType: string;
  readonly lastBackupDate: string;
  readonly isEncrypted: boolean;
}

export const UNKNOWN_DEVICE = "Unknown Device";

/** What a backup's `Info.plist` tells of its device. Null when there is no such file to read. */
export async function readBackupInfoPlist(path: string): Promise<BackupInfo | null> {
  const text = await readPlist(path);
  if (text === undefined) return null;
  return {
    deviceName: findValue(text, "Device Name") || findValue(text, "Display Name") || UNKNOWN_DEVICE,
    deviceType: findValue(text, "Product Type") || findValue(text, "Product Name") || "iPhone",
    lastBackupDate: findValue(text, "Last Backup Date", "date") ?? "",
    isEncrypted: isTrue(text, "IsEncrypted"),
  };
}

export function readPlist(path: string): Promise<string | undefined> {
  return readFile(path, "utf8").catch(() => undefined);
}

/** The text of the element that follows a key at once, as it is written there. */
export function findValue(plist: string, key: string, element = "string"): string | undefined {
  return new RegExp(`<key>${key}</key>\\s*<${element}>([^<]*)</${element}>`, "i").exec(plist)?.[1];
}

export function isTrue(plist: string, key: string): boolean {
  return new RegExp(`<key>${key}</key>\\s*<true\\s*/>`, "i").test(plist);
}

/** Only the manifest tells it. Phones write that in binary form by now. */
export async function isEncryptedBackup(folder: string): Promise<boolean> {
  const manifest = await readFile(join(folder, "Manifest.plist")).catch(() => undefined);
  if (!manifest) return false;
  if (isTrue(manifest.toString("utf8"), "IsEncrypted")) return true;
  const { readPropertyList } = await import("../../libs/property-list.ts");
  return readPropertyList(manifest)?.IsEncrypted === true;
}
