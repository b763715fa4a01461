import type { QueryConnection } from "../connection/query-connection.ts";

export function hasTable(connection: QueryConnection, table: string): boolean {
  return connection.get("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?", table) !== undefined;
}

export function hasColumn(connection: QueryConnection, table: string, column: string): boolean {
  return connection.get("SELECT 1 FROM pragma_table_info(?) WHERE name = ?", table, column) !== undefined;
}

export function isNullableColumn(connection: QueryConnection, table: string, column: string): boolean {
  const sql = `SELECT 1 FROM pragma_table_info(?) WHERE name = ? AND "notnull" = 0`;
  return connection.get(sql, table, column) !== undefined;
}

/** Adds each column, written as in CREATE TABLE ("icon TEXT"), that the table lacks. Answers the new names. */
export function addMissingColumns(
  connection: QueryConnection,
  table: string,
  declarations: readonly string[],
): string[] {
  const added: string[] = [];
  for (const declaration of declarations) {
    const [column = ""] = declaration.split(" ", 1);
    if (hasColumn(connection, table, column)) continue;
    connection.run(`ALTER TABLE ${table} ADD COLUMN ${declaration}`);
    added.push(column);
  }
  return added;
}

/**
 * Clears up after a rebuild of the table that was once cut off half-way. Where the old table is already gone, its
 * rows are in `<table>_new` only, which then takes its place.
 */
export function finishInterruptedRebuild(connection: QueryConnection, table: string): void {
  const replacement = `${table}_new`;
  if (!hasTable(connection, replacement)) return;
  if (hasTable(connection, table)) connection.run(`DROP TABLE ${replacement}`);
  else connection.run(`ALTER TABLE ${replacement} RENAME TO ${table}`);
}
