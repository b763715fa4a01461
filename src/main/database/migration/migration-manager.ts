/*
 * Keeps a checked, sorted list of migrations per schema type and applies to a database those above
 * its stored version. The version lives in SQLite's user_version, so the file alone decides where
 * to continue. A migration run first waits for a known long write, then takes the steps one by
 * one, each raising the version as it finishes. The first failure ends the run, and the steps
 * before it stay applied.
 */
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../libs/message-of.ts";
import type { ConnectionManager } from "../connection/connection-manager.ts";
import type { QueryConnection } from "../connection/query-connection.ts";
import { findLongWrite } from "../long-writes.ts";
import type { SchemaMigration } from "./schema-migration.ts";

export interface MigrationResult {
  readonly database: string;
  readonly schemaType: string;
  readonly previousVersion: number;
  /**
   * After a failure this is the last step that was completed, or the previous version if there was
   * none.
   */
  readonly currentVersion: number;
  readonly migrationsApplied: readonly number[];
  readonly success: boolean;
  readonly error?: string;
  /** What the message was taken from. */
  readonly cause?: unknown;
}

/** Brings application databases to the newest version of their schema. A file keeps its version in itself. */
export class MigrationManager {
  readonly #connections: ConnectionManager;
  readonly #migrations = new Map<string, readonly SchemaMigration[]>();
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.database.migrations");

  constructor(connections: ConnectionManager) {
    this.#connections = connections;
  }

  registerMigrations(schemaType: string, migrations: readonly SchemaMigration[]): void {
    // Sorts a copy, so the caller's array keeps its order and may list the steps in any order.
    const sorted = migrations.toSorted((a, b) => a.version - b.version);
    // Checked before storing: a refused set throws here and an earlier one for the same type
    // remains in use.
    requireCompleteSequence(schemaType, sorted);
    this.#migrations.set(schemaType, sorted);
  }

  getMigrations(schemaType: string): readonly SchemaMigration[] {
    return this.#migrations.get(schemaType) ?? [];
  }

  getLatestVersion(schemaType: string): number {
    // Relies on the sorting done at registration. An unknown or empty set gives 0, which
    // hasPendingMigrations takes as nothing to do.
    return this.getMigrations(schemaType).at(-1)?.version ?? 0;
  }

  async getSchemaVersion(database: string): Promise<number> {
    return readVersion(this.#connect(database, "Failed to get connection for"));
  }

  async setSchemaVersion(database: string, version: number): Promise<void> {
    writeVersion(this.#connect(database, "No connection for"), version);
  }

  async hasPendingMigrations(database: string, schemaType: string): Promise<boolean> {
    const latest = this.getLatestVersion(schemaType);
    return latest > 0 && (await this.getSchemaVersion(database)) < latest;
  }

  /** Applies what the database lacks, one step after the other. A failure is answered, not thrown. */
  async migrate(database: string, schemaType: string): Promise<MigrationResult> {
    const migrationsApplied: number[] = [];
    let previousVersion = 0;
    // Reads previousVersion when called, not when defined, so it reports the value read from the
    // file further down.
    const resultAt = (currentVersion: number) => ({
      database,
      schemaType,
      previousVersion,
      currentVersion,
      migrationsApplied,
    });
    try {
      // The connection would wait for it on the main thread, and then give up.
      await findLongWrite(this.#connections.locateDatabase(database))?.ended;
      const connection = this.#connections.getConnection(database);
      previousVersion = readVersion(connection);
      for (const migration of this.getMigrations(schemaType)) {
        // A file at version 1 with steps 1 to 3 skips 1 and runs 2 and 3. One at version 5 skips
        // them all and keeps its 5.
        if (migration.version <= previousVersion) continue;
        await this.#apply(migration, connection, database);
        migrationsApplied.push(migration.version);
      }
      return { ...resultAt(readVersion(connection)), success: true };
    } catch (error) {
      this.#logger.error(`[MigrationManager] Migration failed on ${database}:`, { error });
      // If step 2 fails on a new file, the list is [1] and the result says version 1. If step 1
      // fails, the list is empty and it says 0.
      return {
        ...resultAt(migrationsApplied.at(-1) ?? previousVersion),
        success: false,
        error: messageOf(error),
        cause: error,
      };
    }
  }

  async #apply(migration: SchemaMigration, connection: QueryConnection, database: string): Promise<void> {
    const { version, name, isTransactional } = migration;
    const suffix = isTransactional ? " (transactional)" : "";
    this.#logger.info(`[MigrationManager] Running migration ${version}: ${name} on ${database}${suffix}`);
    if (isTransactional) {
      await runInTransaction(migration, connection);
    } else {
      await migration.up(connection);
      // Written only after the step has succeeded. A crash between the two makes the step run
      // again at the next start, so it must tolerate being repeated.
      writeVersion(connection, version);
    }
    this.#logger.info(`[MigrationManager] Migration ${version} complete on ${database}`);
  }

  #connect(database: string, failure: string): QueryConnection {
    try {
      return this.#connections.getConnection(database);
    } catch (cause) {
      throw new Error(`[MigrationManager] ${failure} ${database}`, { cause });
    }
  }
}

function requireCompleteSequence(schemaType: string, sorted: readonly SchemaMigration[]): void {
  const versions = sorted.map(({ version }) => version);
  // Equal versions are neighbours after sorting, so comparing each with the one before is enough.
  // Found first, [1, 2, 2] is reported as a duplicate and not as a gap.
  const repeated = versions.find((version, index) => version === versions[index - 1]);
  if (repeated !== undefined) {
    throw new Error(`[MigrationManager] Duplicate version ${repeated} in ${schemaType} migrations`);
  }
  // The default lets an empty set pass as complete.
  const [first = 1] = versions;
  if (first !== 1) {
    throw new Error(`[MigrationManager] ${schemaType} migrations must start at version 1, got ${first}`);
  }
  for (const [index, version] of versions.entries()) {
    // In [1, 3] the second entry should be 2, so the message says expected 2, got 3.
    const expected = index + 1;
    if (version === expected) continue;
    throw new Error(
      `[MigrationManager] Version gap in ${schemaType} migrations: expected ${expected}, got ${version}`,
    );
  }
}

async function runInTransaction(migration: SchemaMigration, connection: QueryConnection): Promise<void> {
  // Otherwise dropping a table to replace it would also delete the rows of other tables that refer to it.
  connection.run("PRAGMA foreign_keys = OFF");
  try {
    connection.run("BEGIN IMMEDIATE");
    const unfinished = migration.up(connection);
    // Waiting without need would let others use the connection in the middle of the transaction.
    if (unfinished) await unfinished;
    // SQLite treats user_version as part of the transaction, so a rollback takes it back along
    // with the step.
    writeVersion(connection, migration.version);
    connection.run("COMMIT");
  } catch (error) {
    // No transaction is open if BEGIN itself failed or SQLite has already rolled back. A ROLLBACK
    // would then throw and hide the real error.
    if (connection.raw.inTransaction) connection.run("ROLLBACK");
    throw error;
  } finally {
    connection.run("PRAGMA foreign_keys = ON");
  }
}

function readVersion(connection: QueryConnection): number {
  return connection.get<{ user_version: number }>("PRAGMA user_version")!.user_version;
}

function writeVersion(connection: QueryConnection, version: number): void {
  connection.run(`PRAGMA user_version = ${version}`);
}
