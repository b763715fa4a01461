import type { CollectionItem } from "../../../../../shared/collections/collection-record.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { type ReadingScope, readsAll } from "../../reading-scope/reading-scope.ts";
import { findPassages } from "../../reading-scope/visible-blocks.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";
import type { GovernedCollection } from "./governed-collection.ts";

const BLOCKS_OF_ITEMS = `
  SELECT block.source_uid AS sourceUid, block._id AS blockId, block.datastore AS datastoreId
  FROM vault_collection_item AS item JOIN block ON block.source_uid = item.block_source_uid
  WHERE item.collection_id = ? AND item.state = 'live'`;

interface ItemBlock {
  readonly sourceUid: string;
  readonly blockId: number;
  readonly datastoreId: number;
}

/** The source ids of the items that the reader may read. It looks for each block: to be done in a thread. */
export function listReadableItems(
  vault: QueryConnection,
  { collectionId, reader }: { readonly collectionId: number; readonly reader: ReadingScope },
): string[] {
  const hidden = findHiddenDatastores(vault.raw, reader);
  const passages = new Set(findPassages(vault.raw, reader));
  return vault
    .all<ItemBlock>(BLOCKS_OF_ITEMS, collectionId)
    .filter(({ datastoreId, blockId }) => !hidden.has(datastoreId) || passages.has(blockId))
    .map(({ sourceUid }) => sourceUid);
}

/** The source id of a file is its path. So what isn't readable keeps its place, and goes without its name. */
export function nameReadableItems(
  items: readonly CollectionItem[],
  readable: ReadonlySet<string>,
): CollectionItem[] {
  return items.map((item) => (readable.has(item.blockSourceUid) ? item : withoutName(item)));
}

/** Nor is it told what has vanished: nobody knows any more whether that was closed. */
export function nameNothingLeftOut(found: GovernedCollection, reader: ReadingScope): GovernedCollection {
  if (readsAll(reader)) return found;
  return {
    ...found,
    tombstones: found.tombstones.map(withoutName),
    omittedItems: found.omittedItems.map(withoutName),
  };
}

const withoutName = <Item extends { readonly position: number }>(item: Item) => ({
  ...item,
  blockSourceUid: `left-out:${item.position}`,
});
