import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { getVaultCommitGate } from "../../vault/write-gate/get-vault-commit-gate.ts";
import { IS_BLOCK_OF_ITEM } from "../records/is-block-of-item.ts";
import type { CollectionTombstone } from "./governed-collection.ts";

/** An item whose block was just found to be gone. */
export interface VanishedItem {
  readonly collectionId: number;
  readonly blockSourceUid: string;
  readonly position: number;
  readonly tombstonedAt: number;
}

/** The items of a collection whose blocks were not found. Some may have been marked before. */
export interface UnmarkedItems {
  readonly collection: { readonly _id: number };
  readonly tombstones: readonly Pick<CollectionTombstone, "blockSourceUid" | "reason">[];
}

// Since the collection was read, an item may have been removed or revived, and a block imported again.
const MARK = `
  UPDATE vault_collection_item AS item SET state = 'tombstoned', tombstoned_at = ?
  WHERE collection_id = ? AND state = 'live' AND block_source_uid IN (SELECT value FROM json_each(?))
    AND NOT EXISTS (SELECT 1 FROM block WHERE ${IS_BLOCK_OF_ITEM})
  RETURNING collection_id AS collectionId, block_source_uid AS blockSourceUid, position,
    tombstoned_at AS tombstonedAt`;

/**
 * Gives those of a collection's items that nobody else has marked, in their order. An import, a rewind or a rebuild of the
 * vault may take blocks out for a while and put them back: nothing is marked before it has ended.
 */
export async function markVanishedItems(
  vault: Pick<UserVault, "id" | "write">,
  { collection, tombstones }: UnmarkedItems,
): Promise<VanishedItem[]> {
  const gaps = tombstones.filter(({ reason }) => reason === "liveness-gap");
  const isChanging = () => getVaultCommitGate().isHeld(vault.id);
  if (gaps.length === 0 || isChanging()) return [];
  const blockUids = JSON.stringify(gaps.map(({ blockSourceUid }) => blockSourceUid));
  // A write may have waited for a change that began meanwhile.
  const marked = await vault.write((rows) =>
    isChanging() ? [] : rows.all<VanishedItem>(MARK, Date.now(), collection._id, blockUids),
  );
  return marked.sort((one, other) => one.position - other.position);
}
