import type { QueryConnection } from "../connection/query-connection.ts";

type Values = Readonly<Record<string, string | number | null | undefined>>;

/** Adds a row of which only some values matter. The others are alike in all tables, so that references hold. */
export function addRow({ raw }: QueryConnection, table: string, values: Values = {}): void {
  const required = raw
    .prepare<[string], { name: string; type: string }>(
      `SELECT name, type FROM pragma_table_info(?) WHERE ("notnull" OR pk) AND dflt_value IS NULL`,
    )
    .all(table);
  const defaults = required.map(({ name, type }) => [name, type === "TEXT" ? "{}" : 1] as const);
  const row = { ...Object.fromEntries(defaults), ...values };
  const columns = Object.keys(row);
  raw
    .prepare(`INSERT INTO ${table} (${columns}) VALUES (${columns.map(() => "?")})`)
    .run(...Object.values(row));
}
