/*
 * Looks at the state of the registry file and either creates it or opens and migrates it; both
 * ways then lead through the same table repairs. Failures of opening, migrating and creating
 * become errors whose code names the stage and whose text names the path. These texts are also
 * searched for known phrases when the advice for the user is chosen, so rewording them can change
 * that advice.
 */
import { existsSync, readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import type { DatabaseAPI } from "../../database/database-api.ts";
import { initializeActorsDatabase } from "../../database/initialize-actors-database.ts";
import { messageOf } from "../../libs/message-of.ts";
import { BootstrapError } from "./bootstrap-error.ts";
import { bootstrapLogger } from "./bootstrap-logger.ts";
import { repairAgentsTable, repairScheduledTasksTable } from "./repair-actors-tables.ts";

const DATABASE = "actors.db";

/** Sees to it that the registry of users, vaults, agents and tasks exists in its newest form. */
export async function ensureActorsDatabase(api: DatabaseAPI, appDataPath: string): Promise<void> {
  bootstrapLogger.info("[Bootstrap] Ensuring actors.db exists");
  const path = api.infra.connectionManager.getDatabasePath(DATABASE);
  // The existence check must come first, because reading the size of a missing file throws. An
  // empty file is created anew only if there are no vaults; otherwise it goes to the update, which
  // refuses it.
  if (existsSync(path) && !isLeftByKilledFirstLaunch(path, appDataPath)) await updateRegistry(api, path);
  else await createRegistry(api, path);
  const { connectionManager } = api.infra;
  // Reached after an update and after a creation, so a new registry passes through the repairs
  // too.
  if (connectionManager.hasConnection(DATABASE)) {
    const actors = connectionManager.getConnection(DATABASE);
    repairAgentsTable(actors);
    repairScheduledTasksTable(actors);
  }
  bootstrapLogger.info("[Bootstrap] actors.db ready");
}

/** SQLite makes the file before its first page. Where vaults exist, the registry once had content and lost it. */
function isLeftByKilledFirstLaunch(path: string, appDataPath: string): boolean {
  // One folder holds the vault databases, the other the vaults' data. Content in either is enough:
  // 0 bytes beside config/vaults/vault-1a is a loss, not a first launch.
  const vaultFolders = [join(appDataPath, "config", "vaults"), join(appDataPath, "vaults-data")];
  // A folder that does not exist counts as empty, and is tested first because listing it would
  // throw.
  return isEmptyFile(path) && vaultFolders.every((folder) => !existsSync(folder) || isEmptyFolder(folder));
}

async function updateRegistry(api: DatabaseAPI, path: string): Promise<void> {
  bootstrapLogger.info("[Bootstrap] actors.db exists - validating");
  // Must come before opening: SQLite takes a file of 0 bytes for a valid new database, so the loss
  // would go unnoticed.
  if (isEmptyFile(path)) {
    throw new BootstrapError(
      ["Existing actors.db is empty (0 bytes)", `  Path: ${path}`, "  Database may be corrupted"],
      "ACTORS_DB_CORRUPTED",
    );
  }
  bootstrapLogger.info("[Bootstrap] actors.db validated", { path, size: statSync(path).size });
  try {
    // Called only to open the connection, so that a file that cannot be opened fails here with its
    // own code and not in the migration.
    api.get(DATABASE);
  } catch (error) {
    throw new BootstrapError(
      [
        "Failed to create connection to existing actors.db",
        `  Path: ${path}`,
        `  Error: ${messageOf(error)}`,
      ],
      "ACTORS_DB_CONNECTION_FAILED",
      { cause: error },
    );
  }
  bootstrapLogger.info("[Bootstrap] actors.db connection created");
  await migrateRegistry(api, path);
}

async function migrateRegistry({ infra }: DatabaseAPI, path: string): Promise<void> {
  // A migration can fail in two ways: by rejecting, which is caught here and keeps the cause, or
  // by a result without success, which is handled below. Both get the same code.
  const result = await infra.migrationManager.migrate(DATABASE, "actors").catch((error: unknown) => {
    throw new BootstrapError(
      ["actors.db migration failed unexpectedly", `  Path: ${path}`, `  Error: ${messageOf(error)}`],
      "ACTORS_DB_MIGRATION_FAILED",
      { cause: error },
    );
  });
  const { success, error, previousVersion, currentVersion, migrationsApplied } = result;
  if (!success) {
    throw new BootstrapError(
      ["actors.db migration failed", `  Path: ${path}`, `  Error: ${error}`],
      "ACTORS_DB_MIGRATION_FAILED",
    );
  }
  if (migrationsApplied.length === 0) {
    bootstrapLogger.info("[Bootstrap] actors.db schema up to date", { version: currentVersion });
  } else {
    bootstrapLogger.info("[Bootstrap] actors.db migrations applied", {
      previousVersion,
      currentVersion,
      migrationsApplied,
    });
  }
}

async function createRegistry(api: DatabaseAPI, path: string): Promise<void> {
  bootstrapLogger.info("[Bootstrap] actors.db does not exist - creating");
  try {
    // A file can exist at this point only if it is empty and there are no vaults, so overwriting
    // it loses nothing. Without a file the flag is false.
    const options = { runMigrations: true, createSystemPrompts: false, overwrite: existsSync(path) };
    await initializeActorsDatabase(api, options);
  } catch (error) {
    throw new BootstrapError(
      ["Failed to initialize actors.db", `  Path: ${path}`, `  Error: ${messageOf(error)}`],
      "ACTORS_DB_INITIALIZATION_FAILED",
      { cause: error },
    );
  }
  bootstrapLogger.info("[Bootstrap] actors.db created successfully");
  // A call that returned without an error is not taken as proof: the file must be on the disk and
  // have content. Existence is tested first, as the size check throws on a missing file.
  if (!existsSync(path)) {
    throw new BootstrapError(
      [
        "actors.db was not created after initialization",
        `  Expected path: ${path}`,
        "  This indicates a critical failure in database creation",
      ],
      "ACTORS_DB_NOT_CREATED",
    );
  }
  if (isEmptyFile(path)) {
    throw new BootstrapError(
      [
        "actors.db was created but is empty (0 bytes)",
        `  Path: ${path}`,
        "  This indicates database initialization did not complete",
      ],
      "ACTORS_DB_EMPTY",
    );
  }
  bootstrapLogger.info("[Bootstrap] actors.db validated", { path, size: statSync(path).size });
}

/**
 * Throws when the path is missing, so the callers make sure beforehand that it exists.
 */
function isEmptyFile(path: string): boolean {
  return statSync(path).size === 0;
}

function isEmptyFolder(path: string): boolean {
  return readdirSync(path).length === 0;
}
