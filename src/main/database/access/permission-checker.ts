/*
 * Turns the kind of actor, its trust level and its vaults into permissions, and answers questions
 * about databases and tables from them. The checks let the application through before any lookup;
 * everybody else goes through one private lookup, which keeps the derived permissions for each
 * context object. What has no permission is refused, so an actor kind or trust level without rules
 * of its own gets nothing.
 */
import { auditAppAccess } from "../context/audit-app-access.ts";
import type { ExecutionContext } from "../context/execution-context.ts";
import { PermissionDeniedError } from "../database-errors.ts";
import { vaultDatabaseNames } from "../vault-names.ts";
import type { DatabaseOperation } from "./database-operation.ts";

/**
 * The database is an exact name, while the table is a pattern for matchesPattern.
 */
export interface DatabasePermission {
  readonly database: string;
  readonly table: string;
  readonly operations: readonly DatabaseOperation[];
}

/**
 * Vaults and trust level are what byDatabase was derived from, kept to notice when either differs.
 */
interface DerivedPermissions {
  readonly vaults: ExecutionContext["vaults"];
  readonly trustLevel: ExecutionContext["trustLevel"];
  readonly byDatabase: ReadonlyMap<string, DatabasePermission>;
}

/**
 * Permissions share these arrays instead of copying them, so they must stay unchanged.
 */
const READ: readonly DatabaseOperation[] = ["read"];
const READ_WRITE: readonly DatabaseOperation[] = ["read", "write"];
const ALL: readonly DatabaseOperation[] = ["read", "write", "delete"];

/** Decides what an actor may do in which tables. Only the application itself may do everything. */
export class PermissionChecker {
  /**
   * Keyed by the context object, not by its id, and weak, so that an entry does not keep a
   * finished context in memory.
   */
  readonly #derived = new WeakMap<ExecutionContext, DerivedPermissions>();

  checkTableAccess(
    context: ExecutionContext,
    database: string,
    table: string,
    operation: DatabaseOperation,
  ): void {
    if (context.type === "app") {
      auditAppAccess("app", operation, `${database}/${table}`);
      return;
    }
    const permission = this.#permissionFor(context, database);
    // Without a permission for the database this is undefined, which throws just as a refused
    // operation does.
    const isAllowed =
      permission?.operations.includes(operation) && this.matchesPattern(permission.table, table);
    if (!isAllowed) throw new PermissionDeniedError(database, table, operation);
  }

  /**
   * Tells that some operation is allowed, not which one: read alone is enough.
   */
  hasDatabaseAccess(context: ExecutionContext, database: string): boolean {
    if (context.type === "app") {
      auditAppAccess("app", "access-check", database);
      return true;
    }
    return this.#permissionFor(context, database) !== undefined;
  }

  getAccessibleDatabases(context: ExecutionContext, names: readonly string[]): string[] {
    if (context.type === "app") {
      auditAppAccess("app", "list-databases", "all");
      return [...names];
    }
    return names.filter((name) => this.#permissionFor(context, name));
  }

  getAccessibleTables(context: ExecutionContext, database: string, tables: readonly string[]): string[] {
    if (context.type === "app") return [...tables];
    const permission = this.#permissionFor(context, database);
    return permission ? tables.filter((table) => this.matchesPattern(permission.table, table)) : [];
  }

  /**
   * An empty list means no access for a plugin, but not for the application, which the checks let
   * through without asking for this list.
   */
  getDatabasePermissions(context: ExecutionContext): DatabasePermission[] {
    if (context.type === "user") {
      return [
        ...permissions(vaultDatabasesOf(context), ALL),
        ...permissions(["user.db", "settings.db", "secrets.db"], READ_WRITE),
      ];
    }
    return context.type === "agent" ? agentPermissions(context) : [];
  }

  /** A `*` in the pattern stands for any text. */
  matchesPattern(pattern: string, value: string): boolean {
    if (pattern === value || pattern === "*") return true;
    // The text between the stars is escaped, then joined again: "vault-*.db" becomes
    // ^vault-.*\.db$, where the dot is only a dot. The s flag lets a star cover line breaks too.
    const literals = pattern.split("*").map((text) => text.replace(/[.+?^${}()|[\]\\]/g, "\\$&"));
    return new RegExp(`^${literals.join(".*")}$`, "s").test(value);
  }

  // Asked for with every query, so the permissions are derived only when what they depend on has changed.
  #permissionFor(context: ExecutionContext, database: string): DatabasePermission | undefined {
    const { vaults, trustLevel } = context;
    let derived = this.#derived.get(context);
    // Compared by identity: a vault list that was replaced is noticed, one changed in place is
    // not. With nothing kept yet, the first question derives the permissions here too.
    if (derived?.vaults !== vaults || derived.trustLevel !== trustLevel) {
      const entries = this.getDatabasePermissions(context).map(
        (permission) => [permission.database, permission] as const,
      );
      // If two permissions name the same database, the later one wins.
      derived = { vaults, trustLevel, byDatabase: new Map(entries) };
      this.#derived.set(context, derived);
    }
    return derived.byDatabase.get(database);
  }
}

/**
 * A trusted agent reads the vaults but changes only the workspace; the other levels get no vault
 * at all.
 */
function agentPermissions(context: ExecutionContext): DatabasePermission[] {
  const workspace = ["agent-workspace.db"];
  switch (context.trustLevel) {
    case "trusted":
      return [...permissions(vaultDatabasesOf(context), READ), ...permissions(workspace, ALL)];
    case "sandboxed":
      return permissions(workspace, ALL);
    case "restricted":
      return permissions(workspace, READ);
    default:
      return [];
  }
}

function permissions(
  databases: readonly string[],
  operations: readonly DatabaseOperation[],
): DatabasePermission[] {
  return databases.map((database) => ({ database, table: "*", operations }));
}

/**
 * One vault can contribute several names. Without vaults the list is empty, and so are the
 * permissions made from it.
 */
function vaultDatabasesOf(context: ExecutionContext): string[] {
  return context.vaults.flatMap(({ id }) => Object.values(vaultDatabaseNames(id)));
}
