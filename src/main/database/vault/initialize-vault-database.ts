import { existsSync, mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { unlinkWithRetry } from "../../core/platform/delete-with-retry.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ConnectionManager } from "../connection/connection-manager.ts";
import type { QueryConnection } from "../connection/query-connection.ts";
import type { DatabaseAPI } from "../database-api.ts";
import { DatabaseAPIError } from "../database-errors.ts";
import { vaultDatabaseNames } from "../vault-names.ts";
import { checkVaultAccess } from "./check-vault-access.ts";
import { findOldestMigrationBackup } from "./migration-backup-files.ts";
import {
  createBlockFts,
  createVaultIndexes,
  createVaultTables,
  createVaultViews,
} from "./schema/create-vault-schema.ts";
import { CURRENT_VAULT_SCHEMA_VERSION } from "./schema/vault-schema-version.ts";
import { VAULT_TABLES } from "./schema/vault-tables.ts";

export interface VaultInitOptions {
  /** Creates the tables; otherwise the file stays as it is, whatever the next two say. */
  readonly runMigrations?: boolean;
  readonly createIndexes?: boolean;
  readonly createFTS?: boolean;
  /** Replaces an existing file with all that it holds. */
  readonly overwrite?: boolean;
  /** Adds the first rows. Whatever stops it, the database has its tables with these rows or nothing at all. */
  readonly fill?: (connection: QueryConnection) => void;
}

export interface VaultInitResult {
  readonly database: string;
  readonly vaultId: string;
  readonly migrationsRun: boolean;
  readonly indexesCreated: boolean;
  readonly ftsCreated: boolean;
  readonly tablesCreated: number;
}

/** Creates the database of a vault in its newest form. */
export async function initializeVaultDatabase(
  api: DatabaseAPI,
  vaultId: string,
  options: VaultInitOptions = {},
): Promise<VaultInitResult> {
  const { runMigrations = true, createIndexes = true, createFTS = true, overwrite = false, fill } = options;
  await checkVaultAccess(api, vaultId, "write");
  const { connectionManager, schemaManager } = api.infra;
  const database = vaultDatabaseNames(vaultId).blocks;
  try {
    await makeRoom(connectionManager, database, overwrite);
    const connection = connectionManager.getConnection(database);
    if (runMigrations) createSchema(connection, { createIndexes, createFTS, fill });
    schemaManager.registerSchema(
      database,
      Object.fromEntries(VAULT_TABLES.map((table) => [table.name, table])),
    );
    return {
      database,
      vaultId,
      migrationsRun: runMigrations,
      indexesCreated: runMigrations && createIndexes,
      ftsCreated: runMigrations && createFTS,
      tablesCreated: countTables(connection),
    };
  } catch (error) {
    throw new DatabaseAPIError(
      `Failed to initialize vault database: ${messageOf(error)}`,
      "VAULT_INIT_ERROR",
      error,
    );
  }
}

async function makeRoom(connections: ConnectionManager, database: string, overwrite: boolean): Promise<void> {
  const path = connections.locateDatabase(database);
  if (existsSync(path) && !overwrite) {
    throw new Error(`Vault database already exists: ${path}. Use overwrite: true to recreate.`);
  }
  if (findOldestMigrationBackup(path)) {
    throw new Error(`There is a copy of this vault's database, which an empty one would hide: ${path}`);
  }
  // A connection outlives its deleted file, and whatever it then writes is lost.
  await closeIfOpen(connections, database);
  await unlinkWithRetry(path);
  mkdirSync(dirname(path), { recursive: true });
}

async function closeIfOpen(connections: ConnectionManager, database: string): Promise<void> {
  try {
    await connections.closeConnection(database);
  } catch (error) {
    const logger = OTelLoggerFactory.getLogger("kestrune.database.vault");
    logger.debug("[VaultLifecycle] No existing connection to close", { database, error });
  }
}

// All or nothing: a file with some of its tables would pass for an old vault that no migration can bring forward.
function createSchema(
  connection: QueryConnection,
  { createIndexes, createFTS, fill }: VaultInitOptions,
): void {
  connection.transaction(() => {
    createVaultTables(connection);
    if (createIndexes) {
      createVaultIndexes(connection);
      createVaultViews(connection);
    }
    if (createFTS) createBlockFts(connection);
    fill?.(connection);
    connection.raw.pragma(`user_version = ${CURRENT_VAULT_SCHEMA_VERSION}`);
  });
}

function countTables(connection: QueryConnection): number {
  return connection.get<{ count: number }>(
    "SELECT count(*) AS count FROM sqlite_master WHERE type = 'table'",
  )!.count;
}
