import type { DatabaseOperation } from "../../access/database-operation.ts";
import type { QueryConnection } from "../../connection/query-connection.ts";

/** What a migration uses of the database access. The worker offers the same over its own connection. */
export interface MigrationDatabaseAPI {
  readonly context: { readonly type: string };
  get(database: string): QueryConnection;
  trackQuery(database: string, operation: DatabaseOperation): void;
  checkTableAccess(database: string, table: string, operation: DatabaseOperation): void;
}

/**
 * One numbered step of the vault's schema. It looks at the file and does only what is missing, so that it can run
 * again, and it never waits: it runs in a transaction on a connection that others use as well.
 */
export interface VaultMigration {
  readonly version: number;
  readonly description: string;
  /** It builds the text index anew, so nobody has to keep the old one up to date before it. */
  readonly renewsTextIndex?: true;
  upgrade(databaseApi: MigrationDatabaseAPI, vaultId: string): void;
  /** Undoes the step. Nothing calls it by itself. */
  downgrade?(databaseApi: MigrationDatabaseAPI, vaultId: string): void;
}
