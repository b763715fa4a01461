/*
 * Lists a collection's items, live and tombstoned, with the block that now stands for them. The
 * query may give several rows for one item, one for each matching block; these are grouped by the
 * item's id, the visible ones picked out, and one of them chosen. A reader with limits gets an
 * item under its source id only while it is live and its block is open to them.
 */
import type { CollectionItem } from "../../../../../shared/collections/collection-record.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { type ReadingScope, readsAll } from "../../reading-scope/reading-scope.ts";
import { findPassagesAmong } from "../../reading-scope/visible-blocks.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";
import { IS_BLOCK_OF_ITEM } from "../records/is-block-of-item.ts";
import { withoutName } from "./without-name.ts";

interface ItemRow {
  readonly _id: number;
  readonly collection_id: number;
  readonly block_source_uid: string;
  readonly position: number;
  readonly state: CollectionItem["state"];
  readonly tombstoned_at: number | null;
  readonly added_at: number;
  readonly added_by_actor: string;
  readonly datastore_id: number | null;
  /** Null where there is no such block. */
  readonly blockId: number | null;
  readonly blockDatastore: number | null;
}

const ITEMS = `
  SELECT item.*, block._id AS blockId, block.datastore AS blockDatastore
  FROM vault_collection_item AS item LEFT JOIN block ON ${IS_BLOCK_OF_ITEM}
  WHERE item.collection_id = ? ORDER BY item.position, item._id, block._id`;

/**
 * In their order, the vanished ones among them. The id of a file is its path: so what the reader may not read keeps its
 * place, and goes without its name. It looks for each block: to be done in a thread.
 */
export function readItems(
  vault: QueryConnection,
  { collectionId, reader }: { readonly collectionId: number; readonly reader: ReadingScope },
): CollectionItem[] {
  const hidden = findHiddenDatastores(vault.raw, reader);
  const items = vault.all<ItemRow>(ITEMS, collectionId);
  const passages = findPassagesAmong(
    vault.raw,
    reader,
    items.map(({ blockId }) => blockId),
  );
  const isVisible = ({ blockId, blockDatastore }: ItemRow) =>
    blockId !== null && (!hidden.has(blockDatastore!) || passages.has(blockId));
  const rows = Map.groupBy(items, ({ _id }) => _id);
  return [...rows.values()].map((candidates) => {
    const isLive = candidates[0]!.state === "live";
    const visible = candidates.filter(isVisible);
    // Rows are sorted by block id: a live item takes the lowest visible one, a tombstoned item the
    // highest.
    const block = isLive ? visible[0] : visible.at(-1);
    const item = toItem(candidates[0]!, block);
    // A reader of everything gets the item even without a visible block; blockId is then null. For
    // others, a closed block and a missing one look alike: at position 2 both become left-out:2,
    // without datastore or block.
    if (readsAll(reader) || (isLive && block)) return item;
    return withoutName({ ...item, datastoreId: null, blockId: null });
  });
}

/**
 * The datastore of the chosen block goes before the one stored with the item, which remains for
 * items without a block.
 */
const toItem = (row: ItemRow, block: ItemRow | undefined): CollectionItem => ({
  _id: row._id,
  collectionId: row.collection_id,
  blockSourceUid: row.block_source_uid,
  datastoreId: block?.blockDatastore ?? row.datastore_id,
  blockId: block?.blockId ?? null,
  position: row.position,
  state: row.state,
  tombstonedAt: row.tombstoned_at,
  addedAt: row.added_at,
  addedByActor: row.added_by_actor,
});
