import { join } from "node:path";
import Database from "better-sqlite3";
import { completeSchema } from "./migrations/steps/completion-steps.ts";
import {
  findOutdatedVaultIndexes,
  STORED_INDEXES,
  type StoredIndex,
} from "./schema/outdated-vault-indexes.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "./schema/vault-schema-version.ts";

const BUSY_TIMEOUT_MS = 5000;

export interface VaultDatabaseProbe {
  /** That before the step which sets up the indexes, when they have been defined anew since then. */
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
    const stored = database.pragma("user_version", { simple: true }) as number;
    const indexes = database.prepare<[], StoredIndex>(STORED_INDEXES).all();
    const hasIndexes = stored >= completeSchema.version && stored <= CURRENT_VAULT_SCHEMA_VERSION;
    const isOutdated = hasIndexes && findOutdatedVaultIndexes(indexes).length > 0;
    const version = isOutdated ? completeSchema.version - 1 : stored;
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
