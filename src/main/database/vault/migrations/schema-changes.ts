import type { QueryConnection } from "../../connection/query-connection.ts";
import type { TableDefinition } from "../../tables/table-definition.ts";
import { buildCreateIndexSql, buildCreateTableSql } from "../../tables/table-sql.ts";

const ANALYZED_ROWS_PER_INDEX = 1000;

/** The table as it was before these columns came to it. */
export function withoutColumns(table: TableDefinition, ...later: string[]): TableDefinition {
  const columns = Object.entries(table.columns).filter(([name]) => !later.includes(name));
  return { ...table, columns: Object.fromEntries(columns) };
}

/** Creates a table that refuses values of another type than its column's, and rows that fail a check. */
export function createStrictTable(
  connection: QueryConnection,
  table: TableDefinition,
  checks: readonly string[] = [],
): void {
  const definition = buildCreateTableSql(table).replace(/\n\)$/, "");
  connection.run(`${[definition, ...checks.map((check) => `CHECK (${check})`)].join(",\n  ")}\n) STRICT`);
  for (const index of buildCreateIndexSql(table)) connection.run(index);
}

export function dropTables(connection: QueryConnection, ...tables: string[]): void {
  for (const table of tables) connection.run(`DROP TABLE IF EXISTS ${table}`);
}

/** Tells SQLite's planner how the rows are spread, from a sample: reading every index whole takes minutes. */
export function analyze(connection: QueryConnection, ...tables: string[]): void {
  connection.raw.pragma(`analysis_limit = ${ANALYZED_ROWS_PER_INDEX}`);
  for (const table of tables) connection.run(`ANALYZE ${table}`);
}

export function countRows(connection: QueryConnection, table: string, condition = "true"): number {
  return connection.get<{ count: number }>(`SELECT count(*) AS count FROM ${table} WHERE ${condition}`)!
    .count;
}
