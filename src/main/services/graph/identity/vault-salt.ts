/*
 * Reads the salt of a vault from its settings, and takes its presence as the sign that the graph
 * schema is there.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

/** Nothing when the vault has none. */
export function readVaultSalt(db: QueryConnection): Uint8Array | undefined {
  const row = db.get<{ value: Buffer | null }>("SELECT value FROM vault_settings WHERE key = 'vault_salt'");
  // A missing row, a null and an empty value all count as no salt. The length is not checked here.
  return row?.value?.length ? Uint8Array.from(row.value) : undefined;
}

/** The salt comes last. */
export function hasGraphSchema(db: QueryConnection): boolean {
  const hasSettings = db.get("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'vault_settings'");
  // The table is looked for first, since reading the salt fails without it.
  return hasSettings !== undefined && readVaultSalt(db) !== undefined;
}
