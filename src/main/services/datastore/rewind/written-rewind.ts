import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../datastore-metadata-kv.ts";

const WRITTEN_REWIND_KEY = "rewind.written";

/**
 * Notes the last rewind whose blocks the vault holds, in the transaction that writes them: whatever changes the blocks
 * afterwards, it stays known whether the rewind took place. A vault database from before it knows nothing of it.
 */
export function noteWrittenRewind(vault: QueryConnection, datastoreId: number, eventGuid: string): void {
  createQueryBuilderDatastoreMetadataKv(vault).write(datastoreId, WRITTEN_REWIND_KEY, eventGuid);
}

export function readWrittenRewind(vault: QueryConnection, datastoreId: number): string | null {
  return createQueryBuilderDatastoreMetadataKv(vault).read(datastoreId, WRITTEN_REWIND_KEY);
}
