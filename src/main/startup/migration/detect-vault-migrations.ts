import { existsSync } from "node:fs";
import { join } from "node:path";
import {
  listVaultMigrationDefinitions,
  type MigrationDefinition,
} from "../../database/vault/migrations/migration-definition.ts";
import type { MigrationBatch, MigrationPlan } from "../../database/vault/migrations/migration-pipeline.ts";
import { scanVaultDatabases, type VaultScanResult } from "./scan-vault-databases.ts";

export interface PlannedBatch extends MigrationBatch {
  readonly migrations: readonly MigrationDefinition[];
}

export interface PlannedMigrations extends MigrationPlan {
  readonly batches: readonly PlannedBatch[];
}

export interface MigrationDetection {
  readonly plan: PlannedMigrations;
  /** Names of vaults whose databases are left alone. */
  readonly missingVaults: readonly string[];
  readonly uninitializedVaults: readonly string[];
  readonly corruptedVaults: readonly string[];
}

/** Plans what each vault's database lacks to the current schema. */
export function detectVaultMigrations({ appDataPath }: { appDataPath: string }): MigrationDetection {
  const actorsDbPath = actorsDatabasePath(appDataPath);
  if (!existsSync(actorsDbPath)) {
    return { plan: planOf([]), missingVaults: [], uninitializedVaults: [], corruptedVaults: [] };
  }
  const definitions = listVaultMigrationDefinitions();
  const scan = scanVaultDatabases(appDataPath, actorsDbPath);
  return {
    plan: planOf(scan.vaultsNeedingMigration.map((vault) => buildVaultMigrationBatch(vault, definitions))),
    missingVaults: namesOf(scan.missingVaults),
    uninitializedVaults: namesOf(scan.uninitializedVaults),
    corruptedVaults: namesOf(scan.corruptedVaults),
  };
}

export function actorsDatabasePath(appDataPath: string): string {
  return join(appDataPath, "config", "database", "actors.db");
}

function buildVaultMigrationBatch(
  { dbPath, vaultName, vaultId, currentVersion, targetVersion }: VaultScanResult,
  definitions: readonly MigrationDefinition[],
): PlannedBatch {
  const migrations = definitions
    .filter(({ version }) => version > currentVersion)
    .toSorted((a, b) => a.version - b.version);
  return {
    schemaType: "vault",
    dbPath,
    dbName: vaultName,
    vaultId,
    currentVersion,
    targetVersion,
    migrations,
    requiresBackup: migrations.some(({ requiresBackup }) => requiresBackup),
    totalWeight: sum(migrations.map(({ weight }) => weight)),
  };
}

function planOf(candidates: readonly PlannedBatch[]): PlannedMigrations {
  const batches = candidates.filter(({ migrations }) => migrations.length > 0);
  return {
    totalMigrations: sum(batches.map(({ migrations }) => migrations.length)),
    totalWeight: sum(batches.map(({ totalWeight }) => totalWeight)),
    requiresBackup: batches.some(({ requiresBackup }) => requiresBackup),
    batches,
  };
}

function namesOf(vaults: readonly VaultScanResult[]): string[] {
  return vaults.map(({ vaultName }) => vaultName);
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}
