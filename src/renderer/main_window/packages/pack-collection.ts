/*
 * Starts the packing of a collection by handing over a function that finds its entries. That
 * function reads the collection, then looks up which of the vanished entries are really missing,
 * and returns both kinds of ids.
 */
import { CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import { BlockStackIpcChannel } from "../../../../shared/channels/data-grid.ts";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { ask } from "../bridge/ask.ts";
import { activeVaultId } from "../queries/vaults.ts";
import type { PackedIds } from "./gather-passages.ts";
import { pack } from "./package-request.ts";

/** With the entries that have vanished: the package tells of them. */
export function packCollection({ _id: collectionId, name }: ListedCollection): void {
  const readIds = async (): Promise<PackedIds> => {
    const database = activeVaultId();
    const request = { vaultId: database, collectionId };
    const { liveItems, tombstonedItems } = await ask(CollectionIpcChannel.READ, request);
    // An entry is gone if it is tombstoned or its item has no block any more.
    const gone = [...liveItems.filter(({ blockId }) => blockId === null), ...tombstonedItems];
    const ids = gone.map(({ blockSourceUid }) => blockSourceUid);
    // Only the missing ids are used from the answer, so no blocks are requested with it.
    const lookup = { database, ids, pagination: { limit: 0 } };
    // By the others, one would find entries of other sources.
    const { missingIds } = await ask(BlockStackIpcChannel.GET_BLOCKS_BY_IDS, lookup);
    // Live entries are given by number, in the collection's order, and the missing ones follow by
    // their source uid.
    return [...liveItems.flatMap(({ blockId }) => blockId ?? []), ...missingIds];
  };
  pack({ what: `“${name}”`, readIds, title: name });
}
