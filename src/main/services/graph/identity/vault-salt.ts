import type { QueryConnection } from "../../../database/connection/query-connection.ts";

/** Nothing when the vault has none. */
export function readVaultSalt(db: QueryConnection): Uint8Array | undefined {
  const row = db.get<{ value: Buffer | null }>("SELECT value FROM vault_settings WHERE key = 'vault_salt'");
  return row?.value?.length ? Uint8Array.from(row.value) : undefined;
}
