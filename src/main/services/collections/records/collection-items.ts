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

const RENUMBER = `
  UPDATE vault_collection_item SET position = wanted.key FROM json_each(?) AS wanted
  WHERE vault_collection_item._id = wanted.value AND position <> wanted.key`;

/** In their order, the vanished ones among them. */
export function readItems(vault: QueryConnection, collectionId: number): CollectionItem[] {
  const sql = "SELECT * FROM vault_collection_item WHERE collection_id = ? ORDER BY position, _id";
  return vault.all<ItemRow>(sql, collectionId).map((row) => ({
    _id: row._id,
    collectionId: row.collection_id,
    blockSourceUid: row.block_source_uid,
    ...{ position: row.position, state: row.state, tombstonedAt: row.tombstoned_at },
    ...{ addedAt: row.added_at, addedByActor: row.added_by_actor },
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
  renumberPositions(vault, listLiveItemIds(vault, collectionId));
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
  const ids = listLiveItemIds(vault, collectionId);
  const last = ids.length - 1;
  const [place, target] = [from, to].map((wanted) => Math.min(Math.max(wanted, 0), last)) as [number, number];
  if (ids.length <= 1 || place === target) return false;
  const moved = ids.splice(place, 1);
  ids.splice(target, 0, ...moved);
  renumberPositions(vault, ids);
  return true;
}

/** Those that have vanished keep their positions. */
function renumberPositions(vault: QueryConnection, orderedIds: readonly number[]): void {
  vault.run(RENUMBER, JSON.stringify(orderedIds));
}

function listLiveItemIds(vault: QueryConnection, collectionId: number): number[] {
  const sql = `
    SELECT _id FROM vault_collection_item WHERE collection_id = ? AND state = 'live' ORDER BY position, _id`;
  return vault.all<{ _id: number }>(sql, collectionId).map(({ _id }) => _id);
}
