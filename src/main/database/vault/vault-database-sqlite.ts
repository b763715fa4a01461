/*
 * Keeps the list of vaults in the vaults table of actors.db. The connection belongs to the
 * connection manager and must be open before the registry is constructed; the statements are
 * prepared once and reused until they are released. Reads run directly on those statements, while
 * writes go through one private method that can wait for a locked database. Every use of a
 * statement first passes a getter that refuses a released registry or a closed connection. Rows
 * are turned into records on their way out.
 */
import type Database from "better-sqlite3";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import type { ConnectionManager } from "../connection/connection-manager.ts";
import type { QueryConnection } from "../connection/query-connection.ts";
import { writeWithoutStalling } from "../write-without-stalling.ts";

export interface VaultRecord {
  readonly id: string;
  /** Missing once the owner's account is gone. */
  readonly userId: string | null;
  /** The folder that holds the vault's data. Its database lies elsewhere, by the vault's id. */
  readonly path: string;
  readonly name: string;
  readonly active: boolean;
  readonly createdAt: number;
  readonly updatedAt: number;
  /**
   * Not set at creation; it is there once updateVaultLastAccessed has run for the vault.
   */
  readonly lastAccessedAt?: number;
}

/**
 * A row as SQLite returns it: the flag is a number and an absent value is null. toRecord
 * translates both.
 */
interface VaultRow {
  readonly id: string;
  readonly owner_id: string | null;
  readonly path: string;
  readonly name: string;
  readonly active: number;
  readonly created_at: number;
  readonly updated_at: number;
  readonly last_accessed_at: number | null;
}

/**
 * Derived from the function, so a statement added there is known here without further declaration.
 */
type Statements = ReturnType<typeof prepareStatements>;

/** The registry of vaults: who owns them, where their data lies and which one is its owner's active one. */
export class VaultDatabaseSQLite {
  readonly #dbName = "actors.db";
  readonly #connection: QueryConnection;
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.vault.database");
  /**
   * Undefined means released. Nothing sets it again, so a released registry has to be replaced by
   * a new one.
   */
  #prepared: Statements | undefined;

  constructor(connections: ConnectionManager) {
    if (!connections.hasConnection(this.#dbName)) throw this.#notAvailable();
    this.#connection = connections.getConnection(this.#dbName);
    // Preparing compiles the SQL against the real tables, so the vaults table must exist by now or
    // the constructor throws.
    this.#prepared = prepareStatements(this.#connection.raw);
    this.#logger.debug("VaultDatabaseSQLite initialized");
  }

  async createVault(vault: Omit<VaultRecord, "lastAccessedAt">): Promise<void> {
    const { id, name, path, userId, active, createdAt, updatedAt } = vault;
    // The values are bound by position and must keep the order of the column list in the INSERT.
    // The flag becomes 0 or 1 because better-sqlite3 doesn't bind booleans. An id or a path that
    // is already taken makes the promise reject.
    await this.#write(({ stmt_insert_vault }) =>
      stmt_insert_vault.run(id, name, path, userId, Number(active), createdAt, updatedAt),
    );
    this.#logger.debug("Created vault", { vaultId: id, userId });
  }

  async getVault(vaultId: string): Promise<VaultRecord | null> {
    // The query itself is synchronous. Since the method is async, a released registry or closed
    // connection still shows as a rejected promise and not as a throw.
    const row = this.#statements.stmt_select_vault_by_id.get(vaultId);
    this.#logger.debug(row ? "Retrieved vault" : "Vault not found", { vaultId });
    return row ? toRecord(row) : null;
  }

  /** The newest first. */
  async getUserVaults(userId: string): Promise<VaultRecord[]> {
    const rows = this.#statements.stmt_select_vaults_by_user.all(userId);
    this.#logger.debug("Retrieved user vaults", { userId, count: rows.length });
    return rows.map(toRecord);
  }

  /** Those of every owner. */
  async getVaultIds(): Promise<string[]> {
    return this.#statements.stmt_select_vault_ids.all().map(({ id }) => id);
  }

  /** The data folders of all vaults. */
  async getVaultPaths(): Promise<string[]> {
    // Read without an ORDER BY, so unlike the ids, which come by creation time, the paths have no
    // order to rely on.
    return this.#statements.stmt_select_vault_paths.all().map(({ path }) => path);
  }

  /**
   * Answers null both for an owner without an active vault and for an unknown owner.
   */
  async getActiveVault(userId: string): Promise<VaultRecord | null> {
    const row = this.#statements.stmt_select_active_vault.get(userId);
    if (!row) {
      this.#logger.debug("No active vault found for user", { userId });
      return null;
    }
    this.#logger.debug("Retrieved active vault", { vaultId: row.id, userId });
    return toRecord(row);
  }

  /** Makes this vault the only active one of its owner. */
  async setActiveVault(vaultId: string, userId: string): Promise<void> {
    const now = Date.now();
    // Both statements belong to one write, so that the error thrown below also takes back the
    // deactivation. Otherwise a wrong id would leave the owner with no active vault.
    await this.#write(({ stmt_deactivate_user_vaults, stmt_activate_vault }) => {
      // This has to come first, as it clears the flag on all of the owner's vaults, the chosen one
      // included. It also gives each of them the new updated_at, even those that weren't active.
      stmt_deactivate_user_vaults.run(now, userId);
      // The owner is part of the condition, so somebody else's vault changes no row and is refused
      // just like an unknown id.
      const { changes } = stmt_activate_vault.run(now, vaultId, userId);
      if (changes === 0) throw new Error(`Vault not found or not owned by user: ${vaultId}`);
    });
    this.#logger.debug("Set active vault", { vaultId, userId });
  }

  async updateVaultPath(vaultId: string, path: string): Promise<void> {
    // The check runs inside the write, so an unknown id rejects the promise and the log line below
    // is reached only after a real change.
    await this.#write((statements) =>
      requireChange(statements.stmt_update_vault_path.run(path, Date.now(), vaultId), vaultId),
    );
    this.#logger.debug("Updated vault path", { vaultId });
  }

  async updateVaultName(vaultId: string, name: string): Promise<void> {
    await this.#write((statements) =>
      requireChange(statements.stmt_update_vault_name.run(name, Date.now(), vaultId), vaultId),
    );
    this.#logger.debug("Updated vault name", { vaultId });
  }

  async updateVaultLastAccessed(vaultId: string, time: number): Promise<void> {
    // The time is bound twice, as last_accessed_at and as updated_at. It is the caller's value and
    // not the clock's, so updated_at can also move backwards.
    await this.#write((statements) =>
      requireChange(statements.stmt_update_vault_last_accessed.run(time, time, vaultId), vaultId),
    );
    this.#logger.debug("Updated vault last accessed", { vaultId });
  }

  /** Forgets the vault. Its data and its database stay where they are. */
  async deleteVault(vaultId: string): Promise<void> {
    await this.#write((statements) => requireChange(statements.stmt_delete_vault.run(vaultId), vaultId));
    this.#logger.debug("Deleted vault", { vaultId });
  }

  /** Lets the connection be closed. Nothing else works afterwards. */
  releaseStatements(): void {
    this.#logger.debug("Releasing prepared statements");
    this.#prepared = undefined;
    this.#logger.debug("Prepared statements released");
  }

  /**
   * Does nothing but log a warning; the registry remains usable, since others may be working with
   * the same connection.
   */
  close(): void {
    this.#logger.warn(
      "VaultDatabaseSQLite.close() called but database connection is externally managed. " +
        "This is a no-op. Close the database through the connection manager instead.",
    );
  }

  /** While another program locks the registry, the application goes on with other things. */
  #write(work: (statements: Statements) => void): Promise<void> {
    // Both arguments are functions, so the statements are looked up when the work runs and not
    // when it is requested. If the registry is released during a wait, the write fails with the
    // getter's message.
    return writeWithoutStalling(
      () => this.#connection,
      () => work(this.#statements),
    );
  }

  /**
   * Release is checked before the connection, so a registry that was released and whose connection
   * was then closed reports the release.
   */
  get #statements(): Statements {
    if (!this.#prepared) throw new Error("The vault registry was released and cannot be used any more");
    if (!this.#connection.raw.open) throw this.#notAvailable();
    return this.#prepared;
  }

  /**
   * Returns the error for the caller to throw. It uses only the database name, so the constructor
   * can call it before there is a connection.
   */
  #notAvailable(): Error {
    return new Error(
      `Database connection '${this.#dbName}' not available. Ensure the connection is opened before use.`,
    );
  }
}

function prepareStatements(database: Database.Database) {
  // Shared by the statements whose rows go to toRecord, so each of them delivers every column of
  // VaultRow. A new column has to be added here as well as in the type.
  const select =
    "SELECT id, name, path, owner_id, active, last_accessed_at, created_at, updated_at FROM vaults";
  return {
    stmt_insert_vault: database.prepare(
      `INSERT INTO vaults (id, name, path, owner_id, active, created_at, updated_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
    ),
    stmt_select_vault_by_id: database.prepare<[string], VaultRow>(`${select} WHERE id = ?`),
    stmt_select_vaults_by_user: database.prepare<[string], VaultRow>(
      `${select} WHERE owner_id = ? ORDER BY created_at DESC`,
    ),
    stmt_select_vault_ids: database.prepare<[], Pick<VaultRow, "id">>(
      "SELECT id FROM vaults ORDER BY created_at",
    ),
    stmt_select_vault_paths: database.prepare<[], Pick<VaultRow, "path">>("SELECT path FROM vaults"),
    stmt_update_vault_path: database.prepare("UPDATE vaults SET path = ?, updated_at = ? WHERE id = ?"),
    stmt_update_vault_name: database.prepare("UPDATE vaults SET name = ?, updated_at = ? WHERE id = ?"),
    stmt_update_vault_last_accessed: database.prepare(
      "UPDATE vaults SET last_accessed_at = ?, updated_at = ? WHERE id = ?",
    ),
    stmt_delete_vault: database.prepare("DELETE FROM vaults WHERE id = ?"),
    stmt_deactivate_user_vaults: database.prepare(
      "UPDATE vaults SET active = 0, updated_at = ? WHERE owner_id = ?",
    ),
    stmt_activate_vault: database.prepare(
      "UPDATE vaults SET active = 1, updated_at = ? WHERE id = ? AND owner_id = ?",
    ),
    stmt_select_active_vault: database.prepare<[string], VaultRow>(
      `${select} WHERE owner_id = ? AND active = 1 LIMIT 1`,
    ),
  };
}

/**
 * A null access time becomes undefined, while a time of 0 is kept, since only null and undefined
 * are replaced.
 */
function toRecord(row: VaultRow): VaultRecord {
  return {
    id: row.id,
    userId: row.owner_id,
    path: row.path,
    name: row.name,
    active: row.active !== 0,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    lastAccessedAt: row.last_accessed_at ?? undefined,
  };
}

/**
 * SQLite counts the rows that matched, even if their values stay the same. Giving a vault the name
 * it already has therefore passes, and 0 means that no row has this id.
 */
function requireChange({ changes }: Database.RunResult, vaultId: string): void {
  if (changes === 0) throw new Error(`Vault not found: ${vaultId}`);
}
