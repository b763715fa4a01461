import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import type { Shell } from "../../../../shell/api/shell.ts";
import { providePlatformShell } from "../../../core/platform/platform-shell.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { readDatabase } from "../probe-vault-database.ts";
import { MigrationBackupService } from "./migration-backup-service.ts";

/** A database whose rows are in its write-ahead log only. */
function openDatabase(): { database: Database.Database; dbPath: string } {
  const dbPath = join(tempFolder(), "vault.db");
  const database = new Database(dbPath);
  onTestFinished(() => void database.close());
  database.pragma("journal_mode = WAL");
  database.exec("CREATE TABLE note (text)");
  return { database, dbPath };
}

const textsOf = (path: string) =>
  readDatabase(path, (database) => database.prepare("SELECT text FROM note").pluck().all());

it("keeps the copy from before the first of several attempts, and none after success", async () => {
  const { database, dbPath } = openDatabase();
  for (const text of ["whole", "half", "less"]) {
    database.exec(`DELETE FROM note; INSERT INTO note VALUES ('${text}')`);
    // Each start has a service of its own.
    const backups = new MigrationBackupService();
    const record = await backups.backupDatabase(dbPath);
    expect(textsOf(record.backupPath)).toEqual([text]);
  }
  expect(textsOf(`${dbPath}.migration-backup.first`)).toEqual(["whole"]);

  const last = new MigrationBackupService();
  await last.backupDatabase(dbPath);
  await last.cleanupBackups();
  expect(last.getAllBackups()).toEqual([]);
  expect(readdirSync(join(dbPath, "..")).filter((name) => name.includes("backup"))).toEqual([]);
});

it("keeps the copy of a database that can't be read any more, whatever becomes of others", async () => {
  const backups = new MigrationBackupService();
  const lost = openDatabase();
  const sound = openDatabase();
  const { backupPath } = await backups.backupDatabase(lost.dbPath);
  await backups.backupDatabase(sound.dbPath);
  lost.database.close();
  writeFileSync(lost.dbPath, "no database".repeat(100));
  await backups.discardBackup(lost.dbPath);
  await backups.cleanupBackups([sound.dbPath]);
  expect(backups.getAllBackups()).toMatchObject([{ dbPath: lost.dbPath }]);
  expect(existsSync(backupPath)).toBe(true);
});

it("leaves the earlier copy when a new one cannot be made", async () => {
  const dbPath = join(tempFolder(), "vault.db");
  writeFileSync(dbPath, "no database".repeat(100));
  writeFileSync(`${dbPath}.migration-backup`, "earlier");
  const backups = new MigrationBackupService();
  await expect(backups.backupDatabase(dbPath)).rejects.toThrow("not a database");
  expect(backups.getBackupPath(dbPath)).toBeUndefined();
  expect(readFileSync(`${dbPath}.migration-backup`, "utf8")).toBe("earlier");
});

it("puts a copy back without the log of the database that it replaces", async () => {
  const { database, dbPath } = openDatabase();
  const backups = new MigrationBackupService();
  await expect(backups.restoreFromBackup(dbPath)).rejects.toThrow(`No backup found for database: ${dbPath}`);
  await backups.backupDatabase(dbPath);
  database.exec("INSERT INTO note VALUES ('later')");
  await backups.restoreFromBackup(dbPath);
  expect(existsSync(`${dbPath}-wal`)).toBe(false);
  expect(textsOf(dbPath)).toEqual([]);
});

it.each([
  [2999, false],
  [3000, true],
])("needs three times the database's size: %i free bytes for 1000 suffice: %s", async (free, sufficient) => {
  const dbPath = join(tempFolder(), "vault.db");
  writeFileSync(dbPath, "x".repeat(1000));
  providePlatformShell({ system: { freeBytes: async () => free } } as unknown as Shell);
  onTestFinished(() => providePlatformShell(undefined));
  const space = { availableBytes: free, requiredBytes: 3000, sufficient };
  expect(await new MigrationBackupService().checkDiskSpace(dbPath)).toEqual(space);
});
