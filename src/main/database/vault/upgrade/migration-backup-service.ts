import { existsSync } from "node:fs";
import { mkdir, readdir, rename, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import Database from "better-sqlite3";
import { getPlatformShell } from "../../../core/platform/platform-shell.ts";
import {
  firstMigrationBackupPath,
  migrationBackupPath,
  putBackupInPlace,
} from "../migration-backup-files.ts";
import { probeVaultDatabase } from "../probe-vault-database.ts";

export interface BackupRecord {
  readonly dbPath: string;
  readonly backupPath: string;
  readonly sizeBytes: number;
  readonly createdAt: number;
}

export interface DiskSpaceCheck {
  readonly availableBytes: number;
  readonly requiredBytes: number;
  readonly sufficient: boolean;
}

// One copy, and twice as much for rebuilt tables and the write-ahead log.
const SPACE_FACTOR = 3;
// Enough that large vaults are copied soon, and few enough that windows go on painting meanwhile.
const PAGES_PER_STEP = 4096;

/** Copies databases before their migration. The copies stay until the migration has succeeded. */
export class MigrationBackupService {
  readonly #records = new Map<string, BackupRecord>();

  async backupDatabase(dbPath: string): Promise<BackupRecord> {
    const backupPath = migrationBackupPath(dbPath);
    const unfinishedPath = `${backupPath}.unfinished`;
    await mkdir(dirname(backupPath), { recursive: true });
    await rm(unfinishedPath, { force: true });
    try {
      await copyDatabase(dbPath, unfinishedPath);
    } catch (error) {
      await rm(unfinishedPath, { force: true });
      throw error;
    }
    await keepFirstBackup(dbPath);
    await rename(unfinishedPath, backupPath);
    const { size: sizeBytes } = await stat(backupPath);
    const record = { dbPath, backupPath, sizeBytes, createdAt: Date.now() };
    // A repeated backup counts as the newest one.
    this.#records.delete(dbPath);
    this.#records.set(dbPath, record);
    return record;
  }

  async restoreFromBackup(dbPath: string): Promise<void> {
    const record = this.#records.get(dbPath);
    if (!record) throw new Error(`No backup found for database: ${dbPath}`);
    const { backupPath } = record;
    if (!existsSync(backupPath)) throw new Error(`Backup file not found: ${backupPath}`);
    await putBackupInPlace(backupPath, dbPath);
  }

  /** Those of these databases, or of all. */
  async cleanupBackups(dbPaths: readonly string[] = [...this.#records.keys()]): Promise<void> {
    await Promise.allSettled(dbPaths.map(deleteMigrationBackups));
    for (const dbPath of dbPaths) this.#records.delete(dbPath);
  }

  /**
   * After a failed upgrade, which leaves the database as it was. The copy made for it stays only if the database can't be read
   * any more.
   */
  async discardBackup(dbPath: string): Promise<void> {
    const backupPath = this.getBackupPath(dbPath);
    if (!backupPath) return;
    try {
      if (probeVaultDatabase(backupPath).version < probeVaultDatabase(dbPath).version) return;
      await rm(backupPath);
      this.#records.delete(dbPath);
    } catch {
      // The next start's copy takes the place of this one.
    }
  }

  getBackupPath(dbPath: string): string | undefined {
    return this.#records.get(dbPath)?.backupPath;
  }

  getAllBackups(): BackupRecord[] {
    return [...this.#records.values()];
  }

  async checkDiskSpace(dbPath: string): Promise<DiskSpaceCheck> {
    const { size } = await stat(dbPath);
    const requiredBytes = size * SPACE_FACTOR;
    try {
      const availableBytes = await getPlatformShell().system.freeBytes(dirname(dbPath));
      return { availableBytes, requiredBytes, sufficient: availableBytes >= requiredBytes };
    } catch {
      // A disk that can't be measured must not keep the user from upgrading.
      return { availableBytes: Number.MAX_SAFE_INTEGER, requiredBytes, sufficient: true };
    }
  }
}

/** What can't be deleted stays. */
async function deleteMigrationBackups(dbPath: string): Promise<void> {
  const folder = dirname(dbPath);
  const names = (await readdir(folder)).filter((name) =>
    name.startsWith(basename(migrationBackupPath(dbPath))),
  );
  await Promise.allSettled(names.map((name) => rm(join(folder, name))));
}

async function copyDatabase(dbPath: string, copyPath: string): Promise<void> {
  const database = new Database(dbPath, { readonly: true, fileMustExist: true });
  try {
    await database.backup(copyPath, { progress: () => PAGES_PER_STEP });
  } finally {
    database.close();
  }
}

async function keepFirstBackup(dbPath: string): Promise<void> {
  const backupPath = migrationBackupPath(dbPath);
  const firstPath = firstMigrationBackupPath(dbPath);
  if (existsSync(backupPath) && !existsSync(firstPath)) await rename(backupPath, firstPath);
}
