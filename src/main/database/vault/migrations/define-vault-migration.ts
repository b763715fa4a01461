import type { QueryConnection } from "../../connection/query-connection.ts";
import { vaultDatabaseNames } from "../../vault-names.ts";
import { withMigrationSavepoint } from "../with-migration-savepoint.ts";
import type { MigrationDatabaseAPI, VaultMigration } from "./vault-migration.ts";

interface VaultStep {
  readonly version: number;
  readonly description: string;
  up(connection: QueryConnection): void;
  down?(connection: QueryConnection): void;
}

/** A migration of which all changes are made or none, whoever runs it. */
export function defineVaultMigration({ version, description, up, down }: VaultStep): VaultMigration {
  const undivided =
    (work: (connection: QueryConnection) => void) => (databaseApi: MigrationDatabaseAPI, vaultId: string) => {
      const connection = databaseApi.get(vaultDatabaseNames(vaultId).blocks);
      withMigrationSavepoint(connection, `vault_migration_v${version}`, () => work(connection));
    };
  return { version, description, upgrade: undivided(up), ...(down && { downgrade: undivided(down) }) };
}
