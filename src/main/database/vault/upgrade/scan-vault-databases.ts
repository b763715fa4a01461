/*
 * Finds out in what state each registered vault's database is, without changing any of them. The
 * vaults come from the registry in actors.db; each is then looked at on its own and given a
 * result, and the results are grouped by state. A vault that can't be read becomes a corrupted
 * result and doesn't end the scan, whereas an error from reading the registry reaches the caller.
 */
import { existsSync } from "node:fs";
import { messageOf } from "../../../libs/message-of.ts";
import { isKnownToBeDamaged } from "../known-damage.ts";
import { probeVaultDatabase, readDatabase, vaultDatabasePath } from "../probe-vault-database.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../schema/vault-schema-version.ts";

/**
 * At most one of the four flags is true, and none for a current vault. The error text comes with
 * missing and corrupted only. A currentVersion of 0 can also mean that no version was read.
 */
export interface VaultScanResult {
  readonly vaultId: string;
  readonly vaultName: string;
  readonly dbPath: string;
  readonly currentVersion: number;
  readonly targetVersion: number;
  readonly needsMigration: boolean;
  readonly missing: boolean;
  readonly uninitialized: boolean;
  readonly corrupted: boolean;
  readonly error?: string;
}

export interface VaultScan {
  /** In the order of their creation. */
  readonly vaults: readonly VaultScanResult[];
  /**
   * The groups hold the same objects as the full list, in the same order. A current vault is in
   * none of them.
   */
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
  const vaults = listRegisteredVaults(actorsDbPath).map((vault) => scanVaultDatabase(appDataPath, vault));
  return {
    vaults,
    vaultsNeedingMigration: vaults.filter(({ needsMigration }) => needsMigration),
    missingVaults: vaults.filter(({ missing }) => missing),
    uninitializedVaults: vaults.filter(({ uninitialized }) => uninitialized),
    corruptedVaults: vaults.filter(({ corrupted }) => corrupted),
  };
}

/** In the order of their creation. */
export function listRegisteredVaults(actorsDbPath: string): readonly RegisteredVault[] {
  // Vaults created at the same moment are ordered by id, which keeps the order the same from one
  // scan to the next.
  return readDatabase(actorsDbPath, (actors) =>
    actors.prepare<[], RegisteredVault>("SELECT id, name FROM vaults ORDER BY created_at, id").all(),
  );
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
  // Asked before the probe, since whatever is thrown further down counts as corruption, and a file
  // that isn't there should be told apart.
  if (!existsSync(dbPath)) {
    return { ...unknown, missing: true, error: `Vault database file not found: ${dbPath}` };
  }
  try {
    const { version: currentVersion, isUninitialized } = probeVaultDatabase(dbPath);
    if (isUninitialized) return { ...unknown, uninitialized: true };
    // Damage noted earlier outweighs the version: such a vault is never offered for migration,
    // even if its schema is old. The version that was read is still reported.
    if (isKnownToBeDamaged(dbPath)) {
      return { ...unknown, currentVersion, ...corruptedBy("it has failed its integrity check") };
    }
    // With a target of 39, version 38 needs migration; 39 or anything above doesn't.
    return { ...unknown, currentVersion, needsMigration: currentVersion < CURRENT_VAULT_SCHEMA_VERSION };
  } catch (error) {
    return { ...unknown, ...corruptedBy(messageOf(error)) };
  }
}

/**
 * Spread after the defaults, so that its flag replaces their false.
 */
function corruptedBy(reason: string) {
  return { corrupted: true, error: `Failed to scan vault database: ${reason}` };
}

/** Sound and of the newest schema. */
export function isCurrent({ missing, uninitialized, corrupted, needsMigration }: VaultScanResult): boolean {
  return !missing && !uninitialized && !corrupted && !needsMigration;
}
