import { CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import type { Collection } from "../../../../shared/collections/collection-record.ts";
import type {
  ChangedCollection,
  CollectionStatusChange,
  FilledCollection,
  GrownCollection,
  MarkedCollection,
  SavedCollection,
} from "../../../../shared/collections/collection-results.ts";
import { askToDo } from "../bridge/ask.ts";

type Named = Pick<Collection, "_id">;
type Done<Outcome> = Extract<Outcome, { readonly success: true }>;

export async function createCollection(
  vaultId: string,
  details: Pick<Collection, "name" | "intent">,
  orderedBlockUids: readonly string[] = [],
): Promise<Collection> {
  const request = { vaultId, ...details, orderedBlockUids };
  return (await askToDo<Done<FilledCollection>>(CollectionIpcChannel.CREATE_WITH_ITEMS, request)).collection;
}

/** Answers how many of them the collection didn't have. */
export async function addToCollection(
  vaultId: string,
  { _id }: Named,
  orderedBlockUids: readonly string[],
): Promise<number> {
  const request = { vaultId, collectionId: _id, orderedBlockUids };
  return (await askToDo<Done<GrownCollection>>(CollectionIpcChannel.ADD_BLOCKS, request)).addedCount;
}

export const removeFromCollection = (vaultId: string, collectionId: number, blockSourceUid: string) =>
  askToDo<ChangedCollection>(CollectionIpcChannel.REMOVE_BLOCK, { vaultId, collectionId, blockSourceUid });

/** The places count what is in the vault, from 0. */
export const moveInCollection = (vaultId: string, collectionId: number, from: number, to: number) =>
  askToDo<ChangedCollection>(CollectionIpcChannel.REORDER, {
    vaultId,
    collectionId,
    fromPosition: from,
    toPosition: to,
  });

/** Puts what was taken out, or had vanished, to this place. */
export async function returnToCollection(
  vaultId: string,
  collectionId: number,
  { uid, place, count }: { readonly uid: string; readonly place: number; readonly count: number },
): Promise<void> {
  const request = { vaultId, collectionId, blockSourceUid: uid };
  await askToDo<ChangedCollection>(CollectionIpcChannel.ADD_BLOCK, request);
  await moveInCollection(vaultId, collectionId, count, place);
}

/** All others go, the vanished ones as well. */
export const keepInCollection = (
  vaultId: string,
  collectionId: number,
  orderedBlockUids: readonly string[],
) => askToDo<SavedCollection>(CollectionIpcChannel.SAVE, { vaultId, collectionId, orderedBlockUids });

export const describeCollection = (
  vaultId: string,
  { _id, name, intent }: Pick<Collection, "_id" | "name" | "intent">,
) =>
  askToDo<CollectionStatusChange>(CollectionIpcChannel.GRADUATE, {
    vaultId,
    collectionId: _id,
    name,
    intent,
  });

export const deleteCollection = (vaultId: string, { _id }: Named) =>
  askToDo<ChangedCollection>(CollectionIpcChannel.DELETE, { vaultId, collectionId: _id });

/** Has the collection learn which of its entries the vault has no longer. */
export const markVanished = (vaultId: string, collectionId: number) =>
  askToDo<MarkedCollection>(CollectionIpcChannel.MARK_VANISHED, { vaultId, collectionId });
