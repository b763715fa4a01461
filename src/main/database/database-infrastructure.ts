/*
 * Bundles the six services behind database access into one object, which DatabaseAPI receives and
 * calls for rights, limits, connections, schemas and enum values. These are types alone; creating
 * and closing the services happens elsewhere.
 */
import type { PermissionChecker } from "./access/permission-checker.ts";
import type { QuotaEnforcer } from "./access/quota-enforcer.ts";
import type { ConnectionManager } from "./connection/connection-manager.ts";
import type { EnumManager } from "./enum-manager.ts";
import type { MigrationManager } from "./migration/migration-manager.ts";
import type { SchemaManager } from "./tables/schema-manager.ts";

/** What database access consists of. There is one in the process. */
export interface DatabaseInfrastructure {
  readonly connectionManager: ConnectionManager;
  readonly permissionChecker: PermissionChecker;
  readonly quotaEnforcer: QuotaEnforcer;
  readonly enumManager: EnumManager;
  readonly schemaManager: SchemaManager;
  readonly migrationManager: MigrationManager;
}
