/*
 * Reads one page of a vault's rewinds, newest first, and adds to each the time of the event that
 * it went back to. The query supplies the guid and target sequence that findEventTime needs; both
 * are taken out of the result.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { findEventTime } from "./find-event-time.ts";
import type { ListRewindsRequest, Rewind, RewindPage } from "./review-records.ts";

/**
 * The guid comes from the rewind itself, so it is there even when the datastore is gone.
 */
interface RewindRow extends Omit<Rewind, "targetTime"> {
  readonly datastoreGuid: string;
  readonly targetSequence: number;
}

const PAGE = 100;

/** Of a datastore that is gone, the record of its deletion knows the name. */
const SELECT_REWINDS = `
  SELECT rewind.event_id AS eventId, event.ctime, datastore._id AS datastoreId,
    coalesce(datastore.name, (
      SELECT iif(json_valid(metadata), metadata ->> 'datastoreName', NULL) FROM event_delete
      WHERE datastore_guid = rewind.datastore_guid ORDER BY event_id DESC LIMIT 1)) AS datastoreName,
    rewind.datastore_guid AS datastoreGuid, rewind.target_sequence AS targetSequence
  FROM event_rewind AS rewind JOIN event ON event._id = rewind.event_id
  LEFT JOIN datastore ON datastore.guid = rewind.datastore_guid
  WHERE event.ctime >= $since AND ($datastoreId IS NULL OR datastore._id = $datastoreId)
  ORDER BY event.ctime DESC, event._id DESC LIMIT $limit OFFSET $offset`;

/** When sources of a vault went back to an earlier state, the newest first. */
export function listVaultRewinds(
  vault: QueryConnection,
  { datastoreId = null, since = 0, limit = PAGE, offset = 0 }: Wanted,
): RewindPage {
  // Asks for one row too many: with a limit of 100, a 101st row is cut off but makes nextOffset
  // grow by 100, and without it nextOffset is null.
  const rows = vault.all<RewindRow>(SELECT_REWINDS, { datastoreId, since, limit: limit + 1, offset });
  return {
    rewinds: rows
      .slice(0, limit)
      .map(({ datastoreGuid, targetSequence, ...rewind }) => ({
        ...rewind,
        targetTime: findEventTime(vault, datastoreGuid, targetSequence),
      })),
    nextOffset: rows.length > limit ? offset + limit : null,
  };
}

/**
 * Null for datastoreId means all datastores.
 */
type Wanted = Omit<ListRewindsRequest, "vaultId" | "datastoreId"> & { readonly datastoreId?: number | null };
