import type { QueryConnection } from "../../../connection/query-connection.ts";

export type VaultContents = Readonly<Record<string, readonly Readonly<Record<string, unknown>>[]>>;

/** Every row that the vault's users and services stored, by table. */
export function vaultContents(connection: QueryConnection): VaultContents {
  const tables = connection.all<{ name: string }>(`
    SELECT name FROM pragma_table_list WHERE schema = 'main' AND type = 'table' AND name NOT LIKE 'sqlite%'
    ORDER BY name`);
  return Object.fromEntries(
    tables.map(({ name }) => [name, connection.all(`SELECT * FROM ${name} ORDER BY rowid`)]),
  );
}
