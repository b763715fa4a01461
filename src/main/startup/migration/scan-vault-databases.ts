/*
 * Finds out the state of each registered vault's database. The list of vaults comes from the
 * actors database, and each vault is then examined by itself, so one broken file becomes a flagged
 * result and doesn't end the scan. A failure to read the list itself is thrown to the caller.
 */
import { existsSync } from "node:fs";
import { isKnownToBeDamaged } from "../../database/vault/known-damage.ts";
import {
  probeVaultDatabase,
  readDatabase,
  vaultDatabasePath,
} from "../../database/vault/probe-vault-database.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../../database/vault/schema/vault-schema-version.ts";
import { messageOf } from "../../libs/message-of.ts";

export interface VaultScanResult {
  readonly vaultId: string;
  readonly vaultName: string;
  readonly dbPath: string;
  /**
   * Also 0 when the file is missing, uninitialized or corrupted, so read it together with those
   * flags.
   */
  readonly currentVersion: number;
  readonly targetVersion: number;
  readonly needsMigration: boolean;
  readonly missing: boolean;
  readonly uninitialized: boolean;
  readonly corrupted: boolean;
  readonly error?: string;
}

/**
 * The lists below hold the same objects as vaults, in the same order. A vault stands in at most
 * one of them, and in none when it is up to date.
 */
export interface VaultScan {
  /** In the order of their creation. */
  readonly vaults: readonly VaultScanResult[];
  readonly vaultsNeedingMigration: readonly VaultScanResult[];
  readonly missingVaults: readonly VaultScanResult[];
  readonly uninitializedVaults: readonly VaultScanResult[];
  readonly corruptedVaults: readonly VaultScanResult[];
}

export interface RegisteredVault {
  readonly id: string;
  readonly name: string;
}

export function scanVaultDatabases(appDataPath: string, actorsDbPath: string): VaultScan {
  const registered = readDatabase(actorsDbPath, (actors) =>
    actors.prepare<[], RegisteredVault>("SELECT id, name FROM vaults ORDER BY created_at, id").all(),
  );
  const vaults = registered.map((vault) => scanVaultDatabase(appDataPath, vault));
  return {
    vaults,
    vaultsNeedingMigration: vaults.filter(({ needsMigration }) => needsMigration),
    missingVaults: vaults.filter(({ missing }) => missing),
    uninitializedVaults: vaults.filter(({ uninitialized }) => uninitialized),
    corruptedVaults: vaults.filter(({ corrupted }) => corrupted),
  };
}

export function scanVaultDatabase(appDataPath: string, { id, name }: RegisteredVault): VaultScanResult {
  const dbPath = vaultDatabasePath(appDataPath, id);
  const unknown: VaultScanResult = {
    vaultId: id,
    vaultName: name,
    dbPath,
    currentVersion: 0,
    targetVersion: CURRENT_VAULT_SCHEMA_VERSION,
    needsMigration: false,
    missing: false,
    uninitialized: false,
    corrupted: false,
  };
  // Comes before the probe, so that an absent file counts as missing and not as a failed read,
  // which would mean corrupted.
  if (!existsSync(dbPath)) {
    return { ...unknown, missing: true, error: `Vault database file not found: ${dbPath}` };
  }
  try {
    // Thrown inside the try so that the catch below turns it into a corrupted result, without
    // probing the file.
    if (isKnownToBeDamaged(dbPath)) throw new Error("it has failed its integrity check");
    const { version, isUninitialized } = probeVaultDatabase(dbPath);
    // Must come before the version comparison, where a version of 0 would pass for an old vault
    // that needs migration.
    if (isUninitialized) return { ...unknown, uninitialized: true };
    return { ...unknown, currentVersion: version, needsMigration: version < CURRENT_VAULT_SCHEMA_VERSION };
  } catch (error) {
    return { ...unknown, corrupted: true, error: `Failed to scan vault database: ${messageOf(error)}` };
  }
}

/**
 * A vault that merely needs migration is healthy too.
 */
export function isHealthy({ missing, uninitialized, corrupted }: VaultScanResult): boolean {
  return !missing && !uninitialized && !corrupted;
}
