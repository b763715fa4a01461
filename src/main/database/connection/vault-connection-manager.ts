import Database from "better-sqlite3";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../libs/message-of.ts";
import { findClosedVault, refuseClosedVault } from "../vault/upgrade/closed-vaults.ts";
import { QueryConnection } from "./query-connection.ts";
import { setUpConnection } from "./set-up-connection.ts";

/**
 * Connections for those who know where a vault's database file lies and have already checked who asks. Each path has
 * one, opened at first use.
 */
export class VaultConnectionManager {
  static readonly #instance = new VaultConnectionManager();

  readonly #connections = new Map<string, QueryConnection>();
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.database.vault-connections");

  /** The one that everybody shares, so that a vault's connection can be closed before its file goes. */
  static getInstance(): VaultConnectionManager {
    return VaultConnectionManager.#instance;
  }

  getConnection(dbPath: string): QueryConnection {
    const known = this.#connections.get(dbPath);
    if (!known || findClosedVault(dbPath)) refuseClosedVault(dbPath);
    return known ?? this.#open(dbPath);
  }

  /** Opens nothing. */
  getRawConnection(dbPath: string): Database.Database | undefined {
    return this.#connections.get(dbPath)?.raw;
  }

  hasConnection(dbPath: string): boolean {
    return this.#connections.has(dbPath);
  }

  /** Lets the next use open the file anew, so that it sees what workers and other processes wrote. */
  refreshConnection(dbPath: string): void {
    this.#close(dbPath, "Connection refreshed", "Error closing connection during refresh");
  }

  closeConnection(dbPath: string): void {
    this.#close(dbPath, "Closed connection", "Error closing connection");
  }

  closeAll(): void {
    for (const dbPath of Array.from(this.#connections.keys())) this.closeConnection(dbPath);
  }

  getStats(): { readonly total: number; readonly paths: readonly string[] } {
    return { total: this.#connections.size, paths: [...this.#connections.keys()] };
  }

  #open(dbPath: string): QueryConnection {
    const raw = new Database(dbPath);
    try {
      setUpConnection(raw);
    } catch (error) {
      raw.close();
      throw error;
    }
    const connection = new QueryConnection(raw);
    this.#connections.set(dbPath, connection);
    this.#logger.info("Created new connection", { dbPath });
    return connection;
  }

  #close(dbPath: string, success: string, failure: string): void {
    const connection = this.#connections.get(dbPath);
    if (!connection) return;
    this.#connections.delete(dbPath);
    try {
      connection.raw.close();
      this.#logger.info(success, { dbPath });
    } catch (error) {
      this.#logger.warn(failure, { dbPath, error: messageOf(error) });
    }
  }
}
