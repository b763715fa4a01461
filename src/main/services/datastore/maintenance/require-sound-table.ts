import type { QueryConnection } from "../../../database/connection/query-connection.ts";

/** A lost page would make datastores look deleted, and folders look as if nobody had asked to keep them. */
export function requireSoundTable(vault: QueryConnection, table: "datastore" | "vault_settings"): void {
  const [finding] = vault.raw.pragma(`integrity_check(${table})`) as { integrity_check: string }[];
  if (finding?.integrity_check !== "ok") throw new Error(`The vault's database is damaged: ${table}`);
}
