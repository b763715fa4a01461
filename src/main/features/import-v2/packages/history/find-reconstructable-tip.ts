import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import type { EventStoreReader } from "../../../../services/event-store/event-store-reader.ts";
import { queryDatastoreHistory } from "./query-datastore-history.ts";

const PAGE_ROWS = 100;

/** The newest event of a datastore that has left a package. */
export function findReconstructableTip(
  vaultDb: QueryConnection,
  datastoreGuid: string,
  eventStoreReader: Pick<EventStoreReader, "getOperation"> | null = null,
): number | null {
  let cursor: string | undefined;
  do {
    const page = queryDatastoreHistory(vaultDb, datastoreGuid, PAGE_ROWS, cursor, eventStoreReader);
    const sequences = page.rows.flatMap(({ eventSequence }) => eventSequence ?? []);
    if (sequences.length > 0) return Math.max(...sequences);
    cursor = page.nextCursor;
  } while (cursor !== undefined);
  return null;
}
