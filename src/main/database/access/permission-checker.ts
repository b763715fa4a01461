import { auditAppAccess } from "../context/audit-app-access.ts";
import type { ExecutionContext } from "../context/execution-context.ts";
import { PermissionDeniedError } from "../database-errors.ts";
import { vaultDatabaseNames } from "../vault-names.ts";
import type { DatabaseOperation } from "./database-operation.ts";

export interface DatabasePermission {
  readonly database: string;
  readonly table: string;
  readonly operations: readonly DatabaseOperation[];
}

const READ: readonly DatabaseOperation[] = ["read"];
const READ_WRITE: readonly DatabaseOperation[] = ["read", "write"];
const ALL: readonly DatabaseOperation[] = ["read", "write", "delete"];

/** Decides what an actor may do in which tables. Only the application itself may do everything. */
export class PermissionChecker {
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
    const isAllowed = this.#rulesFor(context, database).some(
      (rule) => this.matchesPattern(rule.table, table) && rule.operations.includes(operation),
    );
    if (!isAllowed) throw new PermissionDeniedError(database, table, operation);
  }

  hasDatabaseAccess(context: ExecutionContext, database: string): boolean {
    if (context.type === "app") {
      auditAppAccess("app", "access-check", database);
      return true;
    }
    return this.#rulesFor(context, database).length > 0;
  }

  getAccessibleDatabases(context: ExecutionContext, names: readonly string[]): string[] {
    if (context.type === "app") {
      auditAppAccess("app", "list-databases", "all");
      return [...names];
    }
    const rules = this.getDatabasePermissions(context);
    return names.filter((name) => rules.some((rule) => this.matchesPattern(rule.database, name)));
  }

  getAccessibleTables(context: ExecutionContext, database: string, tables: readonly string[]): string[] {
    if (context.type === "app") return [...tables];
    const rules = this.#rulesFor(context, database);
    return tables.filter((table) => rules.some((rule) => this.matchesPattern(rule.table, table)));
  }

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
    const literals = pattern.split("*").map((text) => text.replace(/[.+?^${}()|[\]\\]/g, "\\$&"));
    return new RegExp(`^${literals.join(".*")}$`, "s").test(value);
  }

  #rulesFor(context: ExecutionContext, database: string): DatabasePermission[] {
    return this.getDatabasePermissions(context).filter((rule) =>
      this.matchesPattern(rule.database, database),
    );
  }
}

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

function vaultDatabasesOf(context: ExecutionContext): string[] {
  return context.vaults.flatMap(({ id }) => Object.values(vaultDatabaseNames(id)));
}
