import type { ColumnDefinition, ColumnReference, TableDefinition } from "./table-definition.ts";

export function buildCreateTableSql(table: TableDefinition): string {
  if (typeof table !== "object" || table === null) throw new Error(`Invalid table object: ${table}`);
  const { name, columns = {}, primaryKey, unique = [] } = table;
  if (Object.keys(columns).length === 0) {
    throw new Error(`Failed to get table config: ${name} has no columns`);
  }
  const clauses = Object.entries(columns).map(([column, definition]) => columnClause(column, definition));
  const hasKeyColumn = Object.values(columns).some((column) => column.primaryKey);
  if (primaryKey && !hasKeyColumn) clauses.push(`PRIMARY KEY (${primaryKey.join(", ")})`);
  clauses.push(...unique.map((group) => `UNIQUE(${group.join(", ")})`));
  return `CREATE TABLE IF NOT EXISTS ${name} (\n  ${clauses.join(",\n  ")}\n)`;
}

export function buildCreateIndexSql({ name, indexes = {} }: TableDefinition): string[] {
  return Object.entries(indexes)
    .filter(([, columns]) => columns.length > 0)
    .map(([index, columns]) => `CREATE INDEX IF NOT EXISTS ${index} ON ${name}(${columns.join(", ")})`);
}

function columnClause(name: string, column: ColumnDefinition): string {
  const parts = [name, column.type];
  if (column.primaryKey) parts.push("PRIMARY KEY");
  if (column.autoIncrement) parts.push("AUTOINCREMENT");
  if (column.notNull || column.primaryKey) parts.push("NOT NULL");
  if (column.unique) parts.push("UNIQUE");
  if (column.default !== undefined) parts.push(`DEFAULT ${literal(column.default)}`);
  if (column.defaultExpression) parts.push(`DEFAULT (${column.defaultExpression})`);
  if (column.references) parts.push(referenceClause(column.references));
  return parts.join(" ");
}

function referenceClause({ table, column = "id", onDelete, onUpdate }: ColumnReference): string {
  const parts = [`REFERENCES ${table}(${column})`];
  if (onDelete) parts.push(`ON DELETE ${onDelete}`);
  if (onUpdate) parts.push(`ON UPDATE ${onUpdate}`);
  return parts.join(" ");
}

function literal(value: string | number | boolean | null): string {
  if (value === null) return "NULL";
  if (typeof value === "string") return `'${value.replaceAll("'", "''")}'`;
  return String(Number(value));
}
