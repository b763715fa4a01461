/*
 * Gives one actor access to databases, tying its context to the shared infrastructure. The vault
 * methods translate a vault's id into a database name and end in get, which checks rights, then
 * limits, and only then asks for a connection. Rights to single tables and the counting of queries
 * are separate calls, checkTableAccess and trackQuery. Connections, quotas and enum copies live in
 * the infrastructure, so several instances can share them.
 */
import type Database from "better-sqlite3";
import type { DatabaseOperation } from "./access/database-operation.ts";
import type { AnyTables } from "./connection/query-composer.ts";
import type { QueryConnection } from "./connection/query-connection.ts";
import type { ExecutionContext } from "./context/execution-context.ts";
import type { DatabaseInfrastructure } from "./database-infrastructure.ts";
import { vaultDatabaseNames } from "./vault-names.ts";

/**
 * Candidates for the listing, not a grant: getAvailableDatabases filters them by the actor's
 * rights, and get does not consult this list.
 */
const SHARED_DATABASES = ["app.db", "user.db", "settings.db", "secrets.db", "agent-workspace.db"];

/** Reaches databases on behalf of one actor, after checking that actor's rights and limits. */
export class DatabaseAPI {
  readonly context: ExecutionContext;
  readonly infra: DatabaseInfrastructure;

  constructor(context: ExecutionContext, infrastructure: DatabaseInfrastructure) {
    this.context = context;
    this.infra = infrastructure;
  }

  /**
   * The order matters: a refused actor learns nothing about limits, and neither refusal opens a
   * file. The type parameter is a promise by the caller about the tables; nothing compares it with
   * the database.
   */
  get<Tables = AnyTables>(database: string): QueryConnection<Tables> {
    if (!this.infra.permissionChecker.hasDatabaseAccess(this.context, database)) {
      throw new Error(`Access denied to database: ${database}`);
    }
    this.infra.quotaEnforcer.checkQuota(this.context);
    return this.infra.connectionManager.getConnection(database);
  }

  vault<Tables = AnyTables>(vaultId: string): QueryConnection<Tables> {
    return this.get(vaultDatabaseNames(vaultId).blocks);
  }

  vaultVectors<Tables = AnyTables>(vaultId: string): QueryConnection<Tables> {
    return this.get(vaultDatabaseNames(vaultId).vectors);
  }

  vaultSemantic<Tables = AnyTables>(vaultId: string): QueryConnection<Tables> {
    return this.get(vaultDatabaseNames(vaultId).semantic);
  }

  /**
   * Passes the same checks as vault, once, when the handle is given out. Statements run on the
   * handle later do not come back through this class.
   */
  vaultRaw(vaultId: string): Database.Database {
    return this.vault(vaultId).raw;
  }

  vaultSemanticRaw(vaultId: string): Database.Database {
    return this.vaultSemantic(vaultId).raw;
  }

  /** Needed before reading what a worker or another process wrote to the vault. */
  refreshVault(vaultId: string): boolean {
    // Concerns the blocks database alone; the vector and semantic ones are left as they are. Fetch
    // the vault again afterwards instead of keeping a connection from before.
    return this.infra.connectionManager.refreshConnection(vaultDatabaseNames(vaultId).blocks);
  }

  /**
   * Throws on refusal and returns nothing otherwise; hasPermission is the form for asking without
   * an exception.
   */
  checkTableAccess(database: string, table: string, operation: DatabaseOperation): void {
    this.infra.permissionChecker.checkTableAccess(this.context, database, table, operation);
  }

  /**
   * Any error from the check counts as a refusal, including one that has another cause.
   */
  hasPermission(database: string, table: string, operation: DatabaseOperation): boolean {
    try {
      this.checkTableAccess(database, table, operation);
      return true;
    } catch {
      return false;
    }
  }

  /**
   * Needed after a query for the limits to take effect, since get compares usage with the limits
   * but adds nothing to it.
   */
  trackQuery(database: string, operation: DatabaseOperation, bytesAffected = 0): void {
    this.infra.quotaEnforcer.trackQuery(this.context, database, operation, bytesAffected);
  }

  /**
   * A user with two vaults yields 5 + 6 = 11 candidates, of which the permission checker keeps
   * those within reach, in the same order.
   */
  getAvailableDatabases(): string[] {
    const ofVaults = this.context.vaults.flatMap(({ id }) => Object.values(vaultDatabaseNames(id)));
    return this.infra.permissionChecker.getAccessibleDatabases(this.context, [
      ...SHARED_DATABASES,
      ...ofVaults,
    ]);
  }

  /**
   * The schema is looked up before the rights, so a database without a registered schema throws
   * whoever asks.
   */
  getAvailableTables(database: string): string[] {
    const tables = Object.keys(this.infra.schemaManager.getSchema(database));
    return this.infra.permissionChecker.getAccessibleTables(this.context, database, tables);
  }

  /**
   * Rejects for an unknown value instead of resolving to undefined.
   */
  resolveEnumId(database: string, enumTable: string, value: string): Promise<number> {
    return this.infra.enumManager.getEnumId(database, enumTable, value);
  }

  resolveEnumValue(database: string, enumTable: string, id: number): Promise<string> {
    return this.infra.enumManager.getEnumValue(database, enumTable, id);
  }

  /**
   * A single unknown value rejects the whole request; there is no partial map.
   */
  resolveEnumIds(
    database: string,
    enumTable: string,
    values: readonly string[],
  ): Promise<Map<string, number>> {
    return this.infra.enumManager.getEnumIds(database, enumTable, values);
  }

  /**
   * Quota usage belongs to this context, whereas the figures on connections and enums cover the
   * infrastructure shared with other actors.
   */
  getStats() {
    return {
      contextId: this.context.id,
      contextType: this.context.type,
      availableDatabases: this.getAvailableDatabases().length,
      quotaUsage: this.infra.quotaEnforcer.getQuotaUsage(this.context.id),
      connectionStats: this.infra.connectionManager.getStats(),
      enumCacheStats: this.infra.enumManager.getStats(),
    };
  }
}
