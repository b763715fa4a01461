import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { ENCRYPTED_MANIFEST } from "../../features/import-v2/shared/iphone-backup/testing/write-backup-files.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { initializeTempFacade } from "../testing/initialize-temp-facade.ts";
import { listIPhoneBackups } from "./list-iphone-backups.ts";
import { validateIPhoneBackup } from "./validate-iphone-backup.ts";

await initializeTempFacade();

const folders = vi.hoisted(() => ({ list: [] as string[] }));
vi.mock("./iphone-backup-folders.ts", () => ({ getIPhoneBackupFolders: () => folders.list }));

function plist(entries: Readonly<Record<string, string>>): string {
  return Object.entries(entries)
    .map(([key, element]) => `\t<key>${key}</key>\n\t${element}\n`)
    .join("");
}

function makeDatabase(path: string, sql: string): void {
  mkdirSync(dirname(path), { recursive: true });
  const database = new Database(path);
  database.exec(sql);
  database.close();
}

function makeBackup(folder: string, udid: string, info: Readonly<Record<string, string>>): string {
  const path = join(folder, udid);
  mkdirSync(path, { recursive: true });
  writeFileSync(join(path, "Info.plist"), plist(info));
  writeFileSync(join(path, "Manifest.db"), "");
  return path;
}

const date = (day: number) => ({ "Last Backup Date": `<date>2024-05-0${day}T10:00:00Z</date>` });

it("lists one backup of each device, the newest first", async () => {
  const first = tempFolder();
  const second = tempFolder();
  folders.list = [join(first, "gone"), first, second];
  makeBackup(first, "undated", { "Display Name": "<string>Tom &amp; Ann</string>" });
  makeBackup(first, "old", { "Device Name": "<string></string>", ...date(1) });
  makeBackup(first, "twice", { "Product Type": "<string>iPhone14,5</string>", ...date(2) });
  makeBackup(second, "twice", {
    "Product Type": "<string>iPad13,1</string>",
    IsEncrypted: "<true/>",
    ...date(3),
  });
  makeBackup(second, "old", date(1));
  mkdirSync(join(second, "empty"));
  expect(await listIPhoneBackups()).toEqual([
    {
      path: join(second, "twice"),
      deviceName: "Unknown Device",
      deviceType: "iPad",
      lastBackupDate: "2024-05-03T10:00:00Z",
      isEncrypted: true,
      udid: "twice",
    },
    expect.objectContaining({ path: join(first, "old"), deviceName: "Unknown Device", deviceType: "iPhone" }),
    expect.objectContaining({ udid: "undated", deviceName: "Tom &amp; Ann", lastBackupDate: "" }),
  ]);
});

describe("validateIPhoneBackup", () => {
  const FILES = "CREATE TABLE Files (fileID, domain, relativePath);";
  const MESSAGES = `${FILES} INSERT INTO Files VALUES ('3d0d', 'HomeDomain', 'Library/SMS/sms.db');`;
  let backup: string;

  beforeEach(() => {
    vi.spyOn(console, "log").mockReturnValue();
    vi.spyOn(console, "error").mockReturnValue();
    backup = tempFolder();
  });

  it("counts the conversations of a backup with messages", async () => {
    makeDatabase(join(backup, "Manifest.db"), MESSAGES);
    const valid = { valid: true, isEncrypted: false, hasIMessageData: true };
    expect(await validateIPhoneBackup({ backupPath: backup })).toEqual({
      ...valid,
      deviceName: "Unknown Device",
      conversationCount: 0,
    });
    makeDatabase(join(backup, "3d/3d0d"), "CREATE TABLE chat (id); INSERT INTO chat VALUES (1), (2)");
    writeFileSync(
      join(backup, "Manifest.plist"),
      plist({ IsEncrypted: "<false/>", WasPasscodeSet: "<true/>" }),
    );
    writeFileSync(join(backup, "Info.plist"), plist({ "device name": "<string>Ann's iPhone</string>" }));
    expect(await validateIPhoneBackup({ backupPath: backup })).toEqual({
      ...valid,
      deviceName: "Ann's iPhone",
      conversationCount: 2,
    });
  });

  it("says what is wrong with any other folder", async () => {
    const errorFor = async (payload: unknown) => {
      const answer = await validateIPhoneBackup(payload);
      return answer.valid ? undefined : answer.error;
    };
    const manifest = join(backup, "Manifest.db");
    for (const payload of [null, 7, {}, { backupPath: [backup] }]) {
      expect(await errorFor(payload)).toBe("No backup path provided");
    }
    expect(await errorFor({ backupPath: join(backup, "gone") })).toBe("Backup folder does not exist");
    expect(await errorFor({ backupPath: backup })).toContain("Manifest.db not found");
    writeFileSync(manifest, "no database".repeat(100));
    expect(await errorFor({ backupPath: backup })).toContain("The backup may be corrupted");
    writeFileSync(manifest, "");
    expect(await errorFor({ backupPath: backup })).toContain("does not contain iMessage data");
    for (const encrypted of [plist({ IsEncrypted: "<true />" }), ENCRYPTED_MANIFEST]) {
      writeFileSync(join(backup, "Manifest.plist"), encrypted);
      const refusal = { valid: false, isEncrypted: true };
      expect(await validateIPhoneBackup({ backupPath: backup })).toMatchObject(refusal);
    }
  });
});
