import { existsSync } from "node:fs";
import { join } from "node:path";
import {
  buildVaultMigrationBatch,
  type PlannedMigrations,
  planOf,
} from "../../database/vault/upgrade/build-vault-migration-batch.ts";
import {
  scanVaultDatabases,
  type VaultScanResult,
} from "../../database/vault/upgrade/scan-vault-databases.ts";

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
  const scan = scanVaultDatabases(appDataPath, actorsDbPath);
  return {
    plan: planOf(scan.vaultsNeedingMigration.map(buildVaultMigrationBatch)),
    missingVaults: namesOf(scan.missingVaults),
    uninitializedVaults: namesOf(scan.uninitializedVaults),
    corruptedVaults: namesOf(scan.corruptedVaults),
  };
}

export function actorsDatabasePath(appDataPath: string): string {
  return join(appDataPath, "config", "database", "actors.db");
}

function namesOf(vaults: readonly VaultScanResult[]): string[] {
  return vaults.map(({ vaultName }) => vaultName);
}
