/*
 * Wires the database services together around one shared connection manager, which the migration
 * and enum managers both receive. The migration sets are registered before the result is handed
 * out, so callers can migrate at once.
 */
import { PermissionChecker } from "./access/permission-checker.ts";
import { QuotaEnforcer } from "./access/quota-enforcer.ts";
import { ConnectionManager } from "./connection/connection-manager.ts";
import type { DatabaseInfrastructure } from "./database-infrastructure.ts";
import type { DatabaseInfrastructureConfig } from "./database-infrastructure-config.ts";
import { EnumManager } from "./enum-manager.ts";
import { APPLICATION_MIGRATIONS } from "./migration/application-migrations.ts";
import { MigrationManager } from "./migration/migration-manager.ts";
import { SchemaManager } from "./tables/schema-manager.ts";
import { finishWaitingChanges } from "./waiting-changes.ts";

/** Builds the process's database access. It opens no database. */
export function initializeDatabaseInfrastructure(
  config: DatabaseInfrastructureConfig,
): DatabaseInfrastructure {
  const connectionManager = new ConnectionManager(config);
  // Registered before anybody can obtain a connection, so no database can be closed without this
  // hook in place.
  connectionManager.beforeClosing(finishWaitingChanges);
  const migrationManager = new MigrationManager(connectionManager);
  for (const [schemaType, migrations] of Object.entries(APPLICATION_MIGRATIONS)) {
    // Throws on a duplicate version, a gap or a wrong start, so a faulty set stops the
    // construction instead of surfacing at the first migration.
    migrationManager.registerMigrations(schemaType, migrations);
  }
  return {
    connectionManager,
    permissionChecker: new PermissionChecker(),
    quotaEnforcer: new QuotaEnforcer(config.defaultQuotaLimits),
    enumManager: new EnumManager(connectionManager, config.enumCacheTTL),
    schemaManager: new SchemaManager(),
    migrationManager,
  };
}
