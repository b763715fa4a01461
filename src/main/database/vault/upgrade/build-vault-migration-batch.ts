import {
  listVaultMigrationDefinitions,
  type MigrationDefinition,
} from "../migrations/migration-definition.ts";
import type { MigrationBatch, MigrationPlan } from "../migrations/migration-pipeline.ts";
import type { VaultScanResult } from "./scan-vault-databases.ts";

export interface PlannedBatch extends MigrationBatch {
  readonly migrations: readonly MigrationDefinition[];
}

export interface PlannedMigrations extends MigrationPlan {
  readonly batches: readonly PlannedBatch[];
}

/** Plans what a vault's database lacks to the current schema. */
export function buildVaultMigrationBatch({
  dbPath,
  vaultName,
  vaultId,
  currentVersion,
  targetVersion,
}: VaultScanResult): PlannedBatch {
  const migrations = listVaultMigrationDefinitions()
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

export function planOf(candidates: readonly PlannedBatch[]): PlannedMigrations {
  const batches = candidates.filter(({ migrations }) => migrations.length > 0);
  return {
    totalMigrations: sum(batches.map(({ migrations }) => migrations.length)),
    totalWeight: sum(batches.map(({ totalWeight }) => totalWeight)),
    requiresBackup: batches.some(({ requiresBackup }) => requiresBackup),
    batches,
  };
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}
