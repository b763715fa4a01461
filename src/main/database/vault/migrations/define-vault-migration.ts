/*
 * Wraps the work of a migration step so that it can be run by database API and vault id. The
 * wrapper looks up the blocks database and does the work inside a savepoint named after the
 * version, such as `vault_migration_v7`.
 */
import type { QueryConnection } from "../../connection/query-connection.ts";
import { vaultDatabaseNames } from "../../vault-names.ts";
import { withMigrationSavepoint } from "../with-migration-savepoint.ts";
import type { MigrationDatabaseAPI, VaultMigration } from "./vault-migration.ts";

interface VaultStep extends Pick<VaultMigration, "version" | "description" | "renewsTextIndex"> {
  up(connection: QueryConnection): void;
  down?(connection: QueryConnection): void;
}

/** A migration of which all changes are made or none, whoever runs it. */
export function defineVaultMigration({ up, down, ...step }: VaultStep): VaultMigration {
  const undivided =
    (work: (connection: QueryConnection) => void) => (databaseApi: MigrationDatabaseAPI, vaultId: string) => {
      const connection = databaseApi.get(vaultDatabaseNames(vaultId).blocks);
      withMigrationSavepoint(connection, `vault_migration_v${step.version}`, () => work(connection));
    };
  // Without `down`, the migration has no `downgrade` key at all.
  return { ...step, upgrade: undivided(up), ...(down && { downgrade: undivided(down) }) };
}
