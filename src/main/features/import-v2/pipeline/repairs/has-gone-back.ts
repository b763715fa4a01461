import type { QueryConnection } from "../../../../database/connection/query-connection.ts";

const HAS_GONE_BACK = `
  SELECT 1 FROM event_rewind WHERE datastore = $id
    AND event_id > (SELECT coalesce(max(event_id), 0) FROM event_update WHERE datastore = $id)`;

/** Whether the vault holds less of a source than was last read of it. */
export const hasGoneBack = (vault: QueryConnection, datastoreId: number): boolean =>
  vault.get(HAS_GONE_BACK, { id: datastoreId }) !== undefined;
