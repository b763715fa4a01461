import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { PACKAGE_EVENT_TABLES } from "../../../database/vault/schema/event-tables.ts";
import { findUnpackagedRun } from "../../../features/import-v2/packages/owed-package.ts";

const FIND_NEWER_EVENT = PACKAGE_EVENT_TABLES.map(
  ({ name }) =>
    `SELECT 1 FROM ${name} WHERE datastore_guid = $datastoreGuid AND event_sequence > $eventSequence`,
).join(" UNION ALL ");

/** Whether the vault no longer holds what this event of a source has left, or is about to lose it. */
export function hasMovedOn(vault: QueryConnection, datastoreGuid: string, eventSequence: number): boolean {
  if (vault.get(`${FIND_NEWER_EVENT} LIMIT 1`, { datastoreGuid, eventSequence })) return true;
  const datastore = vault.get<{ id: number }>(
    "SELECT _id AS id FROM datastore WHERE guid = ?",
    datastoreGuid,
  );
  // An update changes the blocks before its event is recorded.
  return datastore !== undefined && findUnpackagedRun(vault, datastore.id) !== undefined;
}
