import { existsSync, statSync } from "node:fs";
import { copyFile, open } from "node:fs/promises";
import {
  beginReplacement,
  listFilesBeside,
  listSetAsideDatabases,
  replaceDatabase,
  setAsideDatabase,
} from "../set-aside-database.ts";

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
 * What a sound database no longer needs: those that others have replaced, and a copy that stayed because the application ended
 * right after the upgrade.
 */
export function listOldDatabases(dbPath: string): string[] {
  return [...listFilesBeside(migrationBackupPath(dbPath), ""), ...listSetAsideDatabases(dbPath)];
}

/** Whether nothing is left of the database but copies. An empty one in its place would hide them. */
export function isLeftInCopyOnly(dbPath: string): boolean {
  const size = statSync(dbPath, { throwIfNoEntry: false })?.size ?? 0;
  return size === 0 && findOldestMigrationBackup(dbPath) !== undefined;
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

/** Puts a copy in the place of its database, which must be closed. Both are kept. Gives the new path of the old file. */
export async function putBackupInPlace(backupPath: string, dbPath: string): Promise<string> {
  const replacement = beginReplacement(dbPath);
  try {
    await copyFile(backupPath, replacement);
    await flush(replacement);
  } catch (error) {
    // On a full drive, half a copy is in everybody's way.
    beginReplacement(dbPath);
    throw error;
  }
  return replaceDatabase(dbPath, replacement);
}

async function flush(path: string): Promise<void> {
  const file = await open(path, "r+");
  await file.sync().finally(() => file.close());
}
