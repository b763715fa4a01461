import { existsSync } from "node:fs";
import { copyFile, open, rename, rm } from "node:fs/promises";
import { passesQuickCheck } from "./passes-quick-check.ts";

export function migrationBackupPath(dbPath: string): string {
  return `${dbPath}.migration-backup`;
}

/** The copy from before the first of several failed migrations: the later ones hold half-migrated databases. */
export function firstMigrationBackupPath(dbPath: string): string {
  return `${migrationBackupPath(dbPath)}.first`;
}

export function findOldestMigrationBackup(dbPath: string): string | undefined {
  return [firstMigrationBackupPath(dbPath), migrationBackupPath(dbPath)].find((path) => existsSync(path));
}

/** A copy of a damaged database is damaged too. */
export function isSoundDatabase(path: string): boolean {
  try {
    return passesQuickCheck(path);
  } catch {
    return false;
  }
}

/** Puts a copy in the place of its database and keeps the copy. */
export async function putBackupInPlace(backupPath: string, dbPath: string): Promise<void> {
  const temporaryPath = `${dbPath}.restored`;
  await copyFile(backupPath, temporaryPath);
  await flush(temporaryPath);
  // A log that belongs to the old file would be replayed over the new one.
  for (const companion of ["-wal", "-shm"]) await rm(dbPath + companion, { force: true });
  await rename(temporaryPath, dbPath);
}

async function flush(path: string): Promise<void> {
  const file = await open(path, "r+");
  await file.sync().finally(() => file.close());
}
