import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import {
  eventDelete,
  eventExport,
  PACKAGE_EVENT_TABLES,
} from "../../../database/vault/schema/event-tables.ts";

const DATASTORE_EVENT_TABLES = [...PACKAGE_EVENT_TABLES, eventDelete, eventExport].map(({ name }) => name);

/**
 * Which of these datastores the vault's database has ever known: what it tells of their imports and deletions outlives
 * them. A database that was lost and replaced knows nothing of the datastores before it.
 */
export function findFormerDatastores(vault: QueryConnection, guids: readonly string[]): Set<string> {
  const wanted = "SELECT value FROM json_each(@guids)";
  const traces = DATASTORE_EVENT_TABLES.map(
    (table) => `SELECT datastore_guid AS guid FROM ${table} WHERE datastore_guid IN (${wanted})`,
  );
  const rows = vault.all<{ guid: string }>(traces.join(" UNION "), { guids: JSON.stringify(guids) });
  return new Set(rows.map(({ guid }) => guid));
}

/** Whether nothing was ever imported as far as the vault's database knows. */
export function isWithoutTraces(vault: QueryConnection): boolean {
  return ["datastore", ...DATASTORE_EVENT_TABLES].every(
    (table) => !vault.get(`SELECT 1 FROM ${table} LIMIT 1`),
  );
}
