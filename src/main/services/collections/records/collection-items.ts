import type { NamedBlock } from "../../../../../shared/collections/collection-requests.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { findSourcesOfBlocks, uidOf } from "./find-sources-of-blocks.ts";
import { IS_BLOCK_OF_ITEM } from "./is-block-of-item.ts";

interface LiveItem {
  readonly _id: number;
  readonly uid: string;
  readonly position: number;
}

interface NewItems {
  readonly collectionId: number;
  readonly blocks: readonly NamedBlock[];
  readonly actorId: string;
}

// An item that is there already is revived and moved. It keeps who added it, and when.
const PUT_ITEMS = `
  INSERT INTO vault_collection_item
    (collection_id, block_source_uid, datastore_id, state, tombstoned_at, position, added_at, added_by_actor)
  SELECT @collectionId, value ->> 'uid', value ->> 'datastoreId', iif(value ->> 'isGone', 'tombstoned', 'live'),
    iif(value ->> 'isGone', @now, NULL), @firstPosition + key, @now, @actorId
  FROM json_each(@items) WHERE true
  ON CONFLICT (collection_id, block_source_uid) DO UPDATE
  SET datastore_id = excluded.datastore_id, state = excluded.state, tombstoned_at = excluded.tombstoned_at,
    position = excluded.position`;

// What is gone may have moved to another source, also where nobody has noticed that yet.
const SHOWN_ITEMS = `
  SELECT block_source_uid AS uid FROM vault_collection_item AS item
  WHERE collection_id = ? AND state = 'live' AND block_source_uid IN (SELECT value FROM json_each(?))
    AND EXISTS (SELECT 1 FROM block WHERE ${IS_BLOCK_OF_ITEM})`;

/** Gives the blocks these places, from 0. */
export function placeItems(vault: QueryConnection, items: NewItems): void {
  putItems(vault, items, 0);
}

export function appendItems(vault: QueryConnection, items: NewItems): void {
  putItems(vault, items, findEnd(vault, items));
}

/** Answers how many of the blocks the collection didn't have. */
export function appendMissingItems(vault: QueryConnection, { blocks, ...items }: NewItems): number {
  const wanted = JSON.stringify(blocks.map(uidOf));
  const shown = new Set(
    vault.all<{ uid: string }>(SHOWN_ITEMS, items.collectionId, wanted).map(({ uid }) => uid),
  );
  const missing = { ...items, blocks: blocks.filter((block) => !shown.has(uidOf(block))) };
  appendItems(vault, missing);
  return missing.blocks.length;
}

function putItems(
  vault: QueryConnection,
  { collectionId, blocks, actorId }: NewItems,
  firstPosition: number,
): void {
  const items = JSON.stringify(findSourcesOfBlocks(vault, collectionId, blocks));
  vault.run(PUT_ITEMS, { collectionId, actorId, firstPosition, items, now: Date.now() });
}

function findEnd(vault: QueryConnection, { collectionId }: NewItems): number {
  const sql =
    "SELECT coalesce(max(position), -1) + 1 AS end FROM vault_collection_item WHERE collection_id = ?";
  return vault.get<{ end: number }>(sql, collectionId)!.end;
}

export function deleteItems(
  vault: QueryConnection,
  collectionId: number,
  blockUids: readonly string[],
): void {
  const sql = `
    DELETE FROM vault_collection_item
    WHERE collection_id = ? AND block_source_uid IN (SELECT value FROM json_each(?))`;
  vault.run(sql, collectionId, JSON.stringify(blockUids));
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

/** Moves an item behind another one, or to the beginning. Nothing moves where either is gone. */
export function moveItemBehind(
  vault: QueryConnection,
  collectionId: number,
  blockUid: string,
  behindUid: string | null,
): boolean {
  const uids = listLiveItems(vault, collectionId).map(({ uid }) => uid);
  const from = uids.indexOf(blockUid);
  const behind = behindUid === null ? -1 : uids.indexOf(behindUid);
  if (from < 0 || (behindUid !== null && behind < 0)) return false;
  return moveItem(vault, collectionId, from, behind < from ? behind + 1 : behind);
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
function renumberPositions(vault: QueryConnection, orderedItems: readonly LiveItem[]): void {
  for (const [place, { _id, position }] of orderedItems.entries()) {
    if (position === place) continue;
    vault.run("UPDATE vault_collection_item SET position = ? WHERE _id = ?", place, _id);
  }
}

function listLiveItems(vault: QueryConnection, collectionId: number): LiveItem[] {
  const sql = `
    SELECT _id, block_source_uid AS uid, position FROM vault_collection_item
    WHERE collection_id = ? AND state = 'live' ORDER BY position, _id`;
  return vault.all<LiveItem>(sql, collectionId);
}
