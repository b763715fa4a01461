/*
 * Finds the live items of a collection that no longer have a block, and returns them with its
 * guid. It only reads and leaves the marking to others. Undefined means that there is no such
 * collection, an empty list that nothing has vanished.
 */
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { IS_BLOCK_OF_ITEM } from "../records/is-block-of-item.ts";
import type { UnmarkedItems } from "./mark-vanished-items.ts";

/**
 * The shared condition refers to `item` and `block`, so these names must stay. An item of
 * datastore 5 counts as vanished even if datastore 8 has a block of the same id.
 */
const VANISHED = `
  SELECT item.block_source_uid AS blockSourceUid, 'liveness-gap' AS reason FROM vault_collection_item AS item
  WHERE item.collection_id = ? AND item.state = 'live'
    AND NOT EXISTS (SELECT 1 FROM block WHERE ${IS_BLOCK_OF_ITEM})`;

/** Looks for each block of a collection without reading any: to be done in a thread. */
export function findVanishedItems(
  vault: QueryConnection,
  collectionId: number,
): (UnmarkedItems & { readonly guid: string }) | undefined {
  const sql = "SELECT guid FROM vault_collection WHERE _id = ?";
  const row = vault.get<{ guid: string }>(sql, collectionId);
  if (!row) return undefined;
  const tombstones = vault.all<UnmarkedItems["tombstones"][number]>(VANISHED, collectionId);
  return { guid: row.guid, collection: { _id: collectionId }, tombstones };
}
