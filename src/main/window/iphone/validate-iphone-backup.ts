import { existsSync } from "node:fs";
import { join } from "node:path";
import type { IPhoneBackupValidation } from "../../../../shared/channels/iphone-backup.ts";
import { runWorkerThread } from "../main-handles/run-worker-thread.ts";
import { findValue, isEncryptedBackup, readPlist, UNKNOWN_DEVICE } from "./backup-info-plist.ts";

const MESSAGES_FILE = {
  label: "Messages database in the backup",
  query: "SELECT fileID FROM Files WHERE relativePath = 'Library/SMS/sms.db' AND domain = 'HomeDomain'",
};
const CONVERSATIONS = { label: "conversations", query: "SELECT COUNT(*) AS count FROM chat" };

const ERRORS = {
  noPath: "No backup path provided",
  missing: "Backup folder does not exist",
  noManifest: "Invalid backup: Manifest.db not found. Please select a valid iPhone backup folder.",
  encrypted:
    'This backup is encrypted. Kestrune cannot import from encrypted backups. To create an unencrypted backup, connect your iPhone to Finder/iTunes and uncheck "Encrypt local backup".',
  unreadable: "Failed to read backup manifest. The backup may be corrupted.",
  noMessages:
    "This backup does not contain iMessage data. Make sure you have selected a backup that includes Messages.",
};

/** Finds out whether messages can be imported from a folder that the user chose. */
export async function validateIPhoneBackup(payload: unknown): Promise<IPhoneBackupValidation> {
  const { backupPath } = Object(payload) as { backupPath?: unknown };
  if (typeof backupPath !== "string" || backupPath === "") return refuse(ERRORS.noPath);
  if (!existsSync(backupPath)) return refuse(ERRORS.missing);
  const manifest = join(backupPath, "Manifest.db");
  if (!existsSync(manifest)) return refuse(ERRORS.noManifest);
  if (await isEncryptedBackup(backupPath)) return { ...refuse(ERRORS.encrypted), isEncrypted: true };

  let files: { fileID: string }[] | undefined;
  try {
    files = await fetchInThread(MESSAGES_FILE, manifest);
  } catch {
    return refuse(ERRORS.unreadable);
  }
  if (!files?.[0]) return refuse(ERRORS.noMessages);
  const infoPlist = await readPlist(join(backupPath, "Info.plist"));
  return {
    valid: true,
    isEncrypted: false,
    hasIMessageData: true,
    deviceName: findValue(infoPlist ?? "", "Device Name") ?? UNKNOWN_DEVICE,
    conversationCount: await countConversations(backupPath, files[0].fileID),
  };
}

function refuse(error: string): { valid: false; error: string } {
  return { valid: false, error };
}

async function countConversations(backupPath: string, fileId: string): Promise<number> {
  // It becomes a path, so it must be nothing but the hash that it should be.
  if (typeof fileId !== "string" || !/^[0-9a-f]{3,}$/i.test(fileId)) return 0;
  try {
    const path = join(backupPath, fileId.slice(0, 2), fileId);
    const rows = await fetchInThread<{ count: number }>(CONVERSATIONS, path);
    return rows?.[0]?.count ?? 0;
  } catch {
    return 0;
  }
}

/** The manifest of a full phone has a million rows. */
function fetchInThread<Row>(query: object, dbPath: string): Promise<Row[] | undefined> {
  return runWorkerThread("fetch-data-leniently", { workerData: { query, dbPath } });
}
