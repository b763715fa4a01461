import type { QueryConnection } from "../connection/query-connection.ts";

/** What every table holds, in the order of their creation. Tables that an index keeps for itself are left out. */
export function storedRows(connection: QueryConnection): Record<string, unknown[]> {
  const tables = connection.all<{ name: string }>(
    `SELECT master.name FROM sqlite_master AS master JOIN pragma_table_list AS list USING (name)
     WHERE list.type = 'table' AND master.name NOT LIKE 'sqlite_%' ORDER BY master.rowid`,
  );
  return Object.fromEntries(tables.map(({ name }) => [name, connection.all(`SELECT * FROM ${name}`)]));
}
