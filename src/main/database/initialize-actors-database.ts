/*
 * Creates the actors database directly from the current table definitions instead of replaying its
 * migrations. After the permission check it clears the way for a new file, opens a connection,
 * builds the tables in one transaction and counts what the file then holds. The schema version is
 * written in that same transaction, so a later migration run finds nothing left to do.
 */
import { existsSync, rmSync } from "node:fs";
import { messageOf } from "../libs/message-of.ts";
import type { QueryConnection } from "./connection/query-connection.ts";
import type { DatabaseAPI } from "./database-api.ts";
import { DatabaseAPIError, PermissionDeniedError } from "./database-errors.ts";
import { ACTORS_TABLES, ACTORS_UNIQUE_INDEXES } from "./schemas/actors/actors-tables.ts";
import type { TableDefinition } from "./tables/table-definition.ts";
import { buildCreateIndexSql, buildCreateTableSql } from "./tables/table-sql.ts";

const DATABASE = "actors.db";

export interface ActorsInitOptions {
  /** Creates the tables; otherwise the file stays empty. */
  readonly runMigrations?: boolean;
  readonly createSystemPrompts?: boolean;
  /** Replaces an existing file with all that it holds. */
  readonly overwrite?: boolean;
}

export interface ActorsInitResult {
  readonly database: string;
  readonly migrationsRun: boolean;
  readonly systemPromptsCreated: boolean;
  readonly tablesCreated: number;
}

/** Creates the database of users, vaults, agents and scheduled tasks in its newest form. */
export async function initializeActorsDatabase(
  api: DatabaseAPI,
  { runMigrations = true, createSystemPrompts = true, overwrite = false }: ActorsInitOptions = {},
): Promise<ActorsInitResult> {
  // Stands outside the try block so that callers receive the PermissionDeniedError itself and not
  // one wrapped as ACTORS_INIT_ERROR.
  if (api.context.type !== "app") throw new PermissionDeniedError("system", "actors", "write");
  const { connectionManager, migrationManager } = api.infra;
  try {
    const path = connectionManager.getDatabasePath(DATABASE);
    if (existsSync(path)) {
      if (!overwrite) {
        throw new Error(`Actors database already exists: ${path}. Use overwrite: true to recreate.`);
      }
      // The open connection must let go of the old file before it is deleted; getConnection below
      // then starts on a new one.
      await connectionManager.closeConnection(DATABASE);
      // The empty suffix is the database itself. SQLite's log and shared memory files go with it,
      // because a leftover log does not belong to the new file. With force, a missing companion is
      // no error.
      for (const companion of ["", "-wal", "-shm"]) rmSync(path + companion, { force: true });
    }
    const connection = connectionManager.getConnection(DATABASE);
    if (runMigrations) createTables(connection, migrationManager.getLatestVersion("actors"));
    return {
      database: DATABASE,
      migrationsRun: runMigrations,
      systemPromptsCreated: createSystemPrompts,
      tablesCreated: countTables(connection),
    };
  } catch (error) {
    throw new DatabaseAPIError(
      `Failed to initialize actors database: ${messageOf(error)}`,
      "ACTORS_INIT_ERROR",
      error,
    );
  }
}

function createTables(connection: QueryConnection, version: number): void {
  // Tables and version are committed together: a process that dies in between leaves version 0 and
  // no tables, from which migrating can start at step 1.
  connection.transaction(() => {
    for (const table of ACTORS_TABLES) createTable(connection, table);
    connection.raw.pragma(`user_version = ${version}`);
  });
}

function createTable(connection: QueryConnection, table: TableDefinition): void {
  try {
    connection.run(buildCreateTableSql(table));
    for (const index of buildCreateIndexSql(table)) connection.run(index);
    // Only some tables have an entry here, so a missing one is normal.
    const uniqueIndex = ACTORS_UNIQUE_INDEXES[table.name];
    if (uniqueIndex) connection.run(uniqueIndex);
  } catch (error) {
    console.error("[ActorsLifecycle] Failed to create table", { table: table.name, error });
    // Rethrown so that the surrounding transaction fails as a whole; the log entry is there to
    // name the table.
    throw error;
  }
}

function countTables(connection: QueryConnection): number {
  return connection.get<{ count: number }>(
    "SELECT count(*) AS count FROM sqlite_master WHERE type = 'table'",
  )!.count;
}
