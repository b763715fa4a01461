/*
 * Runs one migration against a vault's blocks database and keeps the file's schema number,
 * SQLite's `user_version`, in step with it. The number is written after the upgrade and, in the
 * usual case, in the same transaction, so a rollback takes back both.
 */
import { vaultDatabaseNames } from "../../vault-names.ts";
import { NON_TRANSACTIONAL_VAULT_MIGRATIONS } from "./migration-definition.ts";
import type { MigrationDatabaseAPI, VaultMigration } from "./vault-migration.ts";

/** Brings the vault to the migration's version. Whatever stops it, either all of the step is in the file or nothing. */
export function applyVaultMigration(
  migration: VaultMigration,
  databaseApi: MigrationDatabaseAPI,
  vaultId: string,
): void {
  const apply = () => {
    migration.upgrade(databaseApi, vaultId);
    setVaultSchemaVersion(databaseApi, vaultId, migration.version);
  };
  if (NON_TRANSACTIONAL_VAULT_MIGRATIONS.has(migration.version)) apply();
  else databaseApi.get(vaultDatabaseNames(vaultId).blocks).transaction(apply);
}

export function getVaultSchemaVersion(databaseApi: MigrationDatabaseAPI, vaultId: string): number {
  const connection = databaseApi.get(vaultDatabaseNames(vaultId).blocks);
  return connection.get<{ user_version: number }>("PRAGMA user_version")!.user_version;
}

export function setVaultSchemaVersion(
  databaseApi: MigrationDatabaseAPI,
  vaultId: string,
  version: number,
): void {
  databaseApi.get(vaultDatabaseNames(vaultId).blocks).run(`PRAGMA user_version = ${version}`);
}
