import { fetchDataStrict } from "../../../../libs/fetch-data-strict.ts";

/** The columns of a table in another program's database; none when there is no such table. */
export function readTableColumns(dbPath: string, table: string): Set<string> {
  const query = "SELECT name FROM pragma_table_info(?)";
  const label = `schema probe (${table} columns)`;
  const columns = fetchDataStrict<{ name: string }>({ query, label, parameters: [table] }, dbPath);
  return new Set(columns.map(({ name }) => name));
}
