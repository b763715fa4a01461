import { join } from "node:path";
import Database from "better-sqlite3";
import * as sqliteVec from "sqlite-vec";
import { messageOf } from "../../libs/message-of.ts";
import { ConnectionError, DatabaseNotFoundError } from "../database-errors.ts";
import type { DatabaseInfrastructureConfig } from "../database-infrastructure-config.ts";
import { findClosedVault, refuseClosedVault } from "../vault/upgrade/closed-vaults.ts";
import { optimizeIfLarge } from "./optimize-if-large.ts";
import type { AnyTables } from "./query-composer.ts";
import { QueryConnection } from "./query-connection.ts";
import { refuseForeignFile } from "./refuse-foreign-file.ts";
import { setUpConnection } from "./set-up-connection.ts";

const VAULT_PREFIX = "vault-";
const VAULT_DATABASE = /^(vault-[0-9a-f-]+?)(-vector|-semantic)?\.db$/i;

interface ConnectionEntry {
  readonly connection: QueryConnection;
  readonly path: string;
  readonly created_at: number;
  last_used_at: number;
}

/** Closes what another thread has open of the database at this path. */
export type ReleaseDatabase = (databasePath: string) => Promise<void>;

export interface ConnectionStats {
  readonly totalConnections: number;
  readonly connections: readonly {
    readonly database: string;
    readonly created_at: number;
    readonly last_used_at: number;
    readonly age_ms: number;
    readonly idle_ms: number;
  }[];
}

/** Owns the main thread's connections: one for each database name, opened at first use. */
export class ConnectionManager {
  readonly #config: DatabaseInfrastructureConfig;
  readonly #entries = new Map<string, ConnectionEntry>();
  readonly #releases = new Set<ReleaseDatabase>();

  constructor(config: DatabaseInfrastructureConfig) {
    this.#config = config;
  }

  getConnection<Tables = AnyTables>(database: string): QueryConnection<Tables> {
    const known = this.#entries.get(database);
    // This is called for every query: whether the file is there matters only when it is opened.
    if (known && findClosedVault(known.path)) refuseClosedVault(known.path);
    const entry = known ?? this.#open(database);
    entry.last_used_at = Date.now();
    return entry.connection;
  }

  getRawConnection(database: string): Database.Database {
    return this.getConnection(database).raw;
  }

  hasConnection(database: string): boolean {
    return this.#entries.has(database);
  }

  /** For whoever opens it there. Fails for a vault that nobody may open now. */
  getDatabasePath(database: string): string {
    const path = this.locateDatabase(database);
    refuseClosedVault(path);
    return path;
  }

  /** For whoever closes, replaces or deletes it. */
  locateDatabase(database: string): string {
    if (!database.startsWith(VAULT_PREFIX)) return join(this.#config.appDataPath, database);
    const folder = VAULT_DATABASE.exec(database)?.[1];
    if (!folder || !this.#config.vaultsBasePath) throw new DatabaseNotFoundError(database);
    return join(this.#config.vaultsBasePath, folder, database);
  }

  /** Lets the next use open the file anew, so that it sees what workers and other processes wrote. */
  refreshConnection(database: string): boolean {
    const entry = this.#entries.get(database);
    if (!entry) return true;
    this.#entries.delete(database);
    const { raw } = entry.connection;
    try {
      if (raw.open) {
        foldLogWhereFree(raw);
        raw.close();
      }
      console.info("[ConnectionManager] Connection refreshed:", database);
      return true;
    } catch (error) {
      console.warn("[ConnectionManager] Connection refresh failed:", { database, error: messageOf(error) });
      return false;
    }
  }

  /** Has this done before a database closes, which may then be deleted. Gives what ends it. */
  beforeClosing(release: ReleaseDatabase): () => void {
    this.#releases.add(release);
    return () => this.#releases.delete(release);
  }

  async closeConnection(database: string): Promise<void> {
    const isOptimized = await this.#optimizeIfLarge(database);
    await this.#close(database, isOptimized);
  }

  /** For the end of the application: nobody has to be able to go on meanwhile. */
  async closeAllConnections(): Promise<void> {
    await Promise.all([...this.#entries.keys()].map((database) => this.#close(database)));
  }

  getStats(): ConnectionStats {
    const now = Date.now();
    const connections = [...this.#entries].map(([database, { created_at, last_used_at }]) => ({
      database,
      created_at,
      last_used_at,
      age_ms: now - created_at,
      idle_ms: now - last_used_at,
    }));
    return { totalConnections: connections.length, connections };
  }

  async #optimizeIfLarge(database: string): Promise<boolean> {
    const entry = this.#entries.get(database);
    if (!entry) return false;
    try {
      return await optimizeIfLarge(entry.path);
    } catch (error) {
      console.warn("Could not optimize a database in a thread", { database, error: messageOf(error) });
      // The main thread would only stand still while it fails at the same.
      return true;
    }
  }

  async #close(database: string, isOptimized = false): Promise<void> {
    for (const release of this.#releases) await release(this.locateDatabase(database));
    const entry = this.#entries.get(database);
    if (!entry) return;
    this.#entries.delete(database);
    const { raw } = entry.connection;
    if (!raw.open) return;
    try {
      leaveSingleFile(raw, database, isOptimized);
      raw.close();
    } catch (error) {
      console.error("Error closing database connection", { database, error: messageOf(error) });
    }
  }

  #open(database: string): ConnectionEntry {
    let path: string | undefined;
    try {
      path = this.getDatabasePath(database);
      refuseForeignFile(path, database);
      const now = Date.now();
      const entry = {
        connection: new QueryConnection(openDatabase(path, database)),
        path,
        created_at: now,
        last_used_at: now,
      };
      this.#entries.set(database, entry);
      return entry;
    } catch (error) {
      console.error("Failed to create database connection", { database, error: messageOf(error) });
      throw new ConnectionError(database, error, path);
    }
  }
}

function openDatabase(path: string, database: string): Database.Database {
  const raw = new Database(path);
  try {
    if (isVaultBlockDatabase(database) && raw.pragma("page_count", { simple: true }) === 0) {
      // Only possible before the first table: it lets the space of deleted blocks be given back step by step.
      raw.pragma("auto_vacuum = INCREMENTAL");
    }
    setUpConnection(raw);
    if (database.endsWith("-semantic.db")) {
      sqliteVec.load(raw);
      raw.pragma("cache_size = -64000");
    }
    return raw;
  } catch (error) {
    raw.close();
    throw error;
  }
}

function isVaultBlockDatabase(database: string): boolean {
  const match = VAULT_DATABASE.exec(database);
  return database.startsWith(VAULT_PREFIX) && match !== null && match[2] === undefined;
}

function foldLogWhereFree(raw: Database.Database): void {
  try {
    raw.pragma("wal_checkpoint(PASSIVE)");
  } catch {
    // The next connection reads the log just as well.
  }
}

function leaveSingleFile(raw: Database.Database, database: string, isOptimized: boolean): void {
  try {
    raw.pragma("wal_checkpoint(TRUNCATE)");
    if (!isOptimized) raw.pragma("optimize");
    raw.pragma("wal_checkpoint(RESTART)");
    raw.pragma("journal_mode = DELETE");
  } catch (error) {
    console.warn("WAL checkpoint failed (continuing with close)", { database, error: messageOf(error) });
  }
}
