import { join } from "node:path";
import Database from "better-sqlite3";

const BUSY_TIMEOUT_MS = 5000;

export interface VaultDatabaseProbe {
  readonly version: number;
  /** The file holds no vault at all. Vaults of the first schema have the version 0 too. */
  readonly isUninitialized: boolean;
}

export function vaultDatabasePath(appDataPath: string, vaultId: string): string {
  return join(appDataPath, "config", "vaults", vaultId, `${vaultId}.db`);
}

/** Looks through SQLite, as the newest changes may still stand in the write-ahead log only. Changes nothing. */
export function probeVaultDatabase(path: string): VaultDatabaseProbe {
  return readDatabase(path, (database) => {
    const version = database.pragma("user_version", { simple: true }) as number;
    const blocks = database
      .prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'block'")
      .get();
    return { version, isUninitialized: version === 0 && !blocks };
  });
}

export function readDatabase<Result>(path: string, read: (database: Database.Database) => Result): Result {
  const database = new Database(path, { readonly: true, fileMustExist: true, timeout: BUSY_TIMEOUT_MS });
  try {
    return read(database);
  } finally {
    database.close();
  }
}
