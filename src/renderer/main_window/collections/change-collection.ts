/*
 * Turns each deed on a collection into one request over its IPC channel, with the vault's id
 * beside the collection's. Creating answers the new collection and adding answers a count, while
 * archiving and its reverse answer nothing and tell the user themselves how it went. Those two
 * share setAside, which turns a failure into a notice. From the other functions a failed request
 * reaches the caller, who has to show it.
 */
import { CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import type { Collection, CollectionItem } from "../../../../shared/collections/collection-record.ts";
import type {
  ChangeCollectionRequest,
  NamedBlock,
} from "../../../../shared/collections/collection-requests.ts";
import { ask } from "../bridge/ask.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";

/**
 * The id is enough, so a caller may pass a whole listed collection or just an object with the id,
 * as the fill dialog does.
 */
type Named = Pick<Collection, "_id">;

/**
 * Creates the collection and puts the blocks in with a single request, so no second call to
 * addToCollection is needed. Without blocks it starts empty.
 */
export async function createCollection(
  vaultId: string,
  details: Pick<Collection, "name" | "intent">,
  orderedBlockUids: readonly NamedBlock[] = [],
): Promise<Collection> {
  return (await ask(CollectionIpcChannel.CREATE_WITH_ITEMS, { vaultId, ...details, orderedBlockUids }))
    .collection;
}

/** Answers how many of them the collection didn't have. */
export async function addToCollection(
  vaultId: string,
  { _id }: Named,
  orderedBlockUids: readonly NamedBlock[],
): Promise<number> {
  return (await ask(CollectionIpcChannel.ADD_BLOCKS, { vaultId, collectionId: _id, orderedBlockUids }))
    .addedCount;
}

/**
 * Takes uids from the entries' sources, not the ids of blocks, so an entry whose block is gone can
 * still be named.
 */
export const removeFromCollection = (
  vaultId: string,
  collectionId: number,
  blockSourceUids: readonly string[],
) => ask(CollectionIpcChannel.REMOVE_BLOCKS, { vaultId, collectionId, blockSourceUids });

/** Behind nothing is the beginning. */
export const moveInCollection = (
  vaultId: string,
  collectionId: number,
  { blockSourceUid }: CollectionItem,
  behind: CollectionItem | undefined,
) => {
  // The new place is given by the entry before it rather than by a number; null stands for no
  // entry before it.
  const behindUid = behind?.blockSourceUid ?? null;
  return ask(CollectionIpcChannel.MOVE_BLOCK, { vaultId, collectionId, blockSourceUid, behindUid });
};

/** What isn't named stays as it is. */
export const changeCollection = (
  vaultId: string,
  { _id }: Named,
  changes: Pick<ChangeCollectionRequest, "name" | "intent">,
) => ask(CollectionIpcChannel.CHANGE, { vaultId, collectionId: _id, ...changes });

export const deleteCollection = (vaultId: string, { _id }: Named) =>
  ask(CollectionIpcChannel.DELETE, { vaultId, collectionId: _id });

/** Has the collection learn which of its entries the vault has no longer. */
export const markVanished = (vaultId: string, collectionId: number) =>
  ask(CollectionIpcChannel.MARK_VANISHED, { vaultId, collectionId });

type Archivable = Pick<Collection, "_id" | "name">;

/** At once, since it can be undone. */
export const archiveCollection = (vaultId: string, collection: Archivable): Promise<void> =>
  setAside(collection, async () => {
    // The notice comes after the answer, so a failed request never claims success. Its undo goes
    // through unarchiveCollection, which reports its own failure; that is why the promise can be
    // dropped with void.
    await ask(CollectionIpcChannel.ARCHIVE, { vaultId, collectionId: collection._id });
    notify("success", `“${collection.name}” is archived.`, {
      action: { label: "Undo", run: () => void unarchiveCollection(vaultId, collection) },
    });
  });

export const unarchiveCollection = (vaultId: string, collection: Archivable): Promise<void> =>
  setAside(collection, async () => {
    // There is no channel of its own for this: it is an ordinary change that sets the status and
    // leaves name and intent out.
    await ask(CollectionIpcChannel.CHANGE, { vaultId, collectionId: collection._id, status: "active" });
    notify("success", `“${collection.name}” is among your collections again.`);
  });

/**
 * Runs the change and catches whatever it throws, so the returned promise carries no failure to
 * the caller. Code that must know whether the change succeeded can't learn it from here.
 */
async function setAside({ name }: Archivable, change: () => Promise<void>): Promise<void> {
  try {
    await change();
  } catch (error) {
    notify("error", `“${name}” was not changed. ${explainBriefly(error)}`);
  }
}
