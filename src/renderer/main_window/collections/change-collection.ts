import { CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import type { Collection } from "../../../../shared/collections/collection-record.ts";
import { ask } from "../bridge/ask.ts";

type Named = Pick<Collection, "_id">;

export async function createCollection(
  vaultId: string,
  details: Pick<Collection, "name" | "intent">,
  orderedBlockUids: readonly string[] = [],
): Promise<Collection> {
  return (await ask(CollectionIpcChannel.CREATE_WITH_ITEMS, { vaultId, ...details, orderedBlockUids }))
    .collection;
}

/** Answers how many of them the collection didn't have. */
export async function addToCollection(
  vaultId: string,
  { _id }: Named,
  orderedBlockUids: readonly string[],
): Promise<number> {
  return (await ask(CollectionIpcChannel.ADD_BLOCKS, { vaultId, collectionId: _id, orderedBlockUids }))
    .addedCount;
}

export const removeFromCollection = (vaultId: string, collectionId: number, blockSourceUid: string) =>
  ask(CollectionIpcChannel.REMOVE_BLOCK, { vaultId, collectionId, blockSourceUid });

/** The places count what is in the vault, from 0. */
export const moveInCollection = (vaultId: string, collectionId: number, from: number, to: number) =>
  ask(CollectionIpcChannel.REORDER, { vaultId, collectionId, fromPosition: from, toPosition: to });

/** Puts what was taken out, or had vanished, to this place. */
export async function returnToCollection(
  vaultId: string,
  collectionId: number,
  { uid, place, count }: { readonly uid: string; readonly place: number; readonly count: number },
): Promise<void> {
  await ask(CollectionIpcChannel.ADD_BLOCK, { vaultId, collectionId, blockSourceUid: uid });
  await moveInCollection(vaultId, collectionId, count, place);
}

/** All others go, the vanished ones as well. */
export const keepInCollection = (
  vaultId: string,
  collectionId: number,
  orderedBlockUids: readonly string[],
) => ask(CollectionIpcChannel.SAVE, { vaultId, collectionId, orderedBlockUids });

export const describeCollection = (
  vaultId: string,
  { _id, name, intent }: Pick<Collection, "_id" | "name" | "intent">,
) => ask(CollectionIpcChannel.GRADUATE, { vaultId, collectionId: _id, name, intent });

export const deleteCollection = (vaultId: string, { _id }: Named) =>
  ask(CollectionIpcChannel.DELETE, { vaultId, collectionId: _id });

/** Has the collection learn which of its entries the vault has no longer. */
export const markVanished = (vaultId: string, collectionId: number) =>
  ask(CollectionIpcChannel.MARK_VANISHED, { vaultId, collectionId });
