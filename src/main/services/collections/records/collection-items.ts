import type { CollectionItem } from "../../../../../shared/collections/collection-record.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";

interface ItemRow {
  readonly _id: number;
  readonly collection_id: number;
  readonly block_source_uid: string;
  readonly position: number;
  readonly state: CollectionItem["state"];
  readonly tombstoned_at: number | null;
  readonly added_at: number;
  readonly added_by_actor: string;
}

// An item that is there already is revived and moved. It keeps who added it, and when.
const ON_KNOWN_ITEM = `
  ON CONFLICT (collection_id, block_source_uid) DO UPDATE
  SET position = excluded.position, state = 'live', tombstoned_at = NULL`;

const PLACE_ITEMS = `
  INSERT INTO vault_collection_item (collection_id, block_source_uid, position, added_at, added_by_actor)
  SELECT ?, value, key, ?, ? FROM json_each(?) WHERE true ${ON_KNOWN_ITEM}`;

const APPEND_ITEM = `
  INSERT INTO vault_collection_item (collection_id, block_source_uid, position, added_at, added_by_actor)
  SELECT @collectionId, @blockUid, coalesce(max(position), -1) + 1, @now, @actorId
  FROM vault_collection_item WHERE collection_id = @collectionId
  ${ON_KNOWN_ITEM}`;

const APPEND_MISSING_ITEMS = `
  INSERT INTO vault_collection_item (collection_id, block_source_uid, position, added_at, added_by_actor)
  SELECT @collectionId, wanted.value, wanted.key + 1 + (
    SELECT coalesce(max(position), -1) FROM vault_collection_item WHERE collection_id = @collectionId
  ), @now, @actorId
  FROM json_each(@blockUids) AS wanted
  WHERE wanted.value NOT IN (
    SELECT block_source_uid FROM vault_collection_item WHERE collection_id = @collectionId AND state = 'live'
  )
  ${ON_KNOWN_ITEM}`;

type PlacedItem = Pick<ItemRow, "_id" | "position">;

/** In their order, the vanished ones among them. */
export function readItems(vault: QueryConnection, collectionId: number): CollectionItem[] {
  const sql = "SELECT * FROM vault_collection_item WHERE collection_id = ? ORDER BY position, _id";
  return vault
    .all<ItemRow>(sql, collectionId)
    .map((row) => ({
      _id: row._id,
      collectionId: row.collection_id,
      blockSourceUid: row.block_source_uid,
      position: row.position,
      state: row.state,
      tombstonedAt: row.tombstoned_at,
      addedAt: row.added_at,
      addedByActor: row.added_by_actor,
    }));
}

/** Gives the blocks these places, from 0. */
export function placeItems(
  vault: QueryConnection,
  collectionId: number,
  blockUids: readonly string[],
  actorId: string,
): void {
  vault.run(PLACE_ITEMS, collectionId, Date.now(), actorId, JSON.stringify(blockUids));
}

export function appendItem(
  vault: QueryConnection,
  collectionId: number,
  blockUid: string,
  actorId: string,
): void {
  vault.run(APPEND_ITEM, { collectionId, blockUid, actorId, now: Date.now() });
}

/** Answers how many of the blocks the collection didn't have. */
export function appendMissingItems(
  vault: QueryConnection,
  collectionId: number,
  blockUids: readonly string[],
  actorId: string,
): number {
  const values = { collectionId, blockUids: JSON.stringify(blockUids), actorId, now: Date.now() };
  return vault.run(APPEND_MISSING_ITEMS, values).changes;
}

export function deleteItem(vault: QueryConnection, collectionId: number, blockUid: string): void {
  const sql = "DELETE FROM vault_collection_item WHERE collection_id = ? AND block_source_uid = ?";
  vault.run(sql, collectionId, blockUid);
  renumberPositions(vault, listLiveItems(vault, collectionId));
}

export function deleteItemsExcept(
  vault: QueryConnection,
  collectionId: number,
  blockUids: readonly string[],
): void {
  const sql = `
    DELETE FROM vault_collection_item
    WHERE collection_id = ? AND block_source_uid NOT IN (SELECT value FROM json_each(?))`;
  vault.run(sql, collectionId, JSON.stringify(blockUids));
}

/** The places count the live items, from 0. One beyond them stands for the last. Tells whether anything has moved. */
export function moveItem(vault: QueryConnection, collectionId: number, from: number, to: number): boolean {
  const items = listLiveItems(vault, collectionId);
  const last = items.length - 1;
  const [place, target] = [from, to].map((wanted) => Math.min(Math.max(wanted, 0), last)) as [number, number];
  if (items.length <= 1 || place === target) return false;
  const moved = items.splice(place, 1);
  items.splice(target, 0, ...moved);
  renumberPositions(vault, items);
  return true;
}

/**
 * Those that have vanished keep their positions. Each item is found by its id: a single statement for all of them could
 * make SQLite look through the whole list for every item, and a long one would take minutes.
 */
function renumberPositions(vault: QueryConnection, orderedItems: readonly PlacedItem[]): void {
  for (const [place, { _id, position }] of orderedItems.entries()) {
    if (position === place) continue;
    vault.run("UPDATE vault_collection_item SET position = ? WHERE _id = ?", place, _id);
  }
}

function listLiveItems(vault: QueryConnection, collectionId: number): PlacedItem[] {
  const sql = `
    SELECT _id, position FROM vault_collection_item
    WHERE collection_id = ? AND state = 'live' ORDER BY position, _id`;
  return vault.all<PlacedItem>(sql, collectionId);
}
