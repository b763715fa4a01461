import Database from "better-sqlite3";
import { onTestFinished } from "vitest";
import { QueryConnection } from "../../connection/query-connection.ts";
import {
  createBlockFts,
  createVaultIndexes,
  createVaultTables,
  createVaultViews,
} from "../schema/create-vault-schema.ts";

/** The newest vault schema in memory, gone after the test. */
export function tempVault(): QueryConnection {
  const raw = new Database(":memory:");
  onTestFinished(() => void raw.close());
  raw.pragma("foreign_keys = ON");
  const vault = new QueryConnection(raw);
  createVaultTables(vault);
  createVaultIndexes(vault);
  createVaultViews(vault);
  createBlockFts(vault);
  return vault;
}

/** Adds a row of which only the stated columns matter. Every other column that needs a value gets one. */
export function addRow(
  vault: QueryConnection,
  table: string,
  values: Readonly<Record<string, unknown>>,
): number {
  const required = vault.all<{ name: string; type: string }>(
    `SELECT name, type FROM pragma_table_info(?) WHERE "notnull" = 1 AND dflt_value IS NULL AND pk = 0`,
    table,
  );
  const fillers = required.map(({ name, type }) => [name, type === "TEXT" ? `${name}-${nextFiller++}` : 1]);
  const row = { ...Object.fromEntries(fillers), ...values };
  const columns = Object.keys(row);
  const places = columns.map(() => "?").join(", ");
  const sql = `INSERT INTO ${table} (${columns.join(", ")}) VALUES (${places})`;
  return Number(vault.run(sql, ...Object.values(row)).lastInsertRowid);
}

let nextFiller = 1;
