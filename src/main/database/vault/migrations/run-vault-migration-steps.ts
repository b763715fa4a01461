import { setImmediate as letOthersWork } from "node:timers/promises";
import { messageOf } from "../../../libs/message-of.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "../schema/vault-schema-version.ts";
import { applyVaultMigration, getVaultSchemaVersion } from "./apply-vault-migration.ts";
import type { MigrationDatabaseAPI } from "./vault-migration.ts";
import { selectPendingVaultMigrations } from "./vault-migrations.ts";

export interface VaultMigrationResult {
  readonly vaultId: string;
  readonly previousVersion: number;
  readonly currentVersion: number;
  readonly migrationsApplied: readonly number[];
  readonly success: boolean;
  readonly error?: string;
}

export function vaultNeedsMigration(databaseApi: MigrationDatabaseAPI, vaultId: string): boolean {
  return getVaultSchemaVersion(databaseApi, vaultId) < CURRENT_VAULT_SCHEMA_VERSION;
}

/** Brings a vault forward on the calling thread. A step that fails is answered, not thrown. */
export async function runVaultMigrationSteps(
  databaseApi: MigrationDatabaseAPI,
  vaultId: string,
  targetVersion = CURRENT_VAULT_SCHEMA_VERSION,
): Promise<VaultMigrationResult> {
  const previousVersion = getVaultSchemaVersion(databaseApi, vaultId);
  const migrationsApplied: number[] = [];
  const result = () => ({
    vaultId,
    previousVersion,
    currentVersion: getVaultSchemaVersion(databaseApi, vaultId),
    migrationsApplied,
  });
  try {
    for (const migration of selectPendingVaultMigrations(previousVersion, targetVersion)) {
      const { version, description } = migration;
      console.info(`[VaultMigration] Running migration ${version}: ${description}`);
      applyVaultMigration(migration, databaseApi, vaultId);
      migrationsApplied.push(version);
      console.info(`[VaultMigration] Migration ${version} completed`);
      await letOthersWork();
    }
    return { ...result(), success: true };
  } catch (error) {
    return { ...result(), success: false, error: messageOf(error) };
  }
}
