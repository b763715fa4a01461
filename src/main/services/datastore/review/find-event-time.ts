import type { QueryConnection } from "../../../database/connection/query-connection.ts";

const SELECT_TIME = `
  SELECT event.ctime FROM (${["import", "update", "reparse", "rewind"]
    .map(
      (type) =>
        `SELECT event_id FROM event_${type} WHERE datastore_guid = $guid AND event_sequence = $sequence`,
    )
    .join(" UNION ALL ")}) JOIN event ON event._id = event_id ORDER BY event._id DESC LIMIT 1`;

/** When the event of this number happened to a datastore, if anything of it is known. */
export function findEventTime(vault: QueryConnection, guid: string, sequence: number): number | null {
  return vault.get<{ ctime: number }>(SELECT_TIME, { guid, sequence })?.ctime ?? null;
}
