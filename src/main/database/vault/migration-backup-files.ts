import { existsSync } from "node:fs";
import { copyFile, open, rename, rm } from "node:fs/promises";
import { setAsideDatabase } from "../set-aside-database.ts";
import { passesQuickCheck } from "./passes-quick-check.ts";

/*
 * A vault's database is copied before its upgrade. Only an upgrade that has succeeded deletes the copies: when the database
 * was damaged or lost since, they may hold the last that is left.
 */

export function migrationBackupPath(dbPath: string): string {
  return `${dbPath}.migration-backup`;
}

/** The copy from before the first of several failed migrations: the later ones hold half-migrated databases. */
export function firstMigrationBackupPath(dbPath: string): string {
  return `${migrationBackupPath(dbPath)}.first`;
}

/** The copy that holds most, if there is any. */
export function findOldestMigrationBackup(dbPath: string): string | undefined {
  return [firstMigrationBackupPath(dbPath), migrationBackupPath(dbPath)].find((path) => existsSync(path));
}

/**
 * Once another database has taken the place of the one that was copied: its next upgrade would delete the copies of both.
 * They are kept as the old database is.
 */
export function setAsideMigrationBackups(dbPath: string): void {
  for (const backupPath of [firstMigrationBackupPath(dbPath), migrationBackupPath(dbPath)]) {
    if (existsSync(backupPath)) setAsideDatabase(dbPath, backupPath);
  }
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
