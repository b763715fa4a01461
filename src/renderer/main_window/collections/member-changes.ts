import { useRef } from "react";
import type { CollectionItem } from "../../../../shared/collections/collection-record.ts";
import { countOf } from "../formats/numbers.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { queryClient } from "../queries/query-client.ts";
import { useVault } from "../queries/vault-context.ts";
import {
  addToCollection,
  markVanished,
  moveInCollection,
  removeFromCollection,
} from "./change-collection.ts";
import { type FilledCollection, keyOfCollection } from "./use-collections.ts";

type Items = readonly CollectionItem[];
type Item = CollectionItem;

/** Changes what a collection holds, on the screen at once, and in the vault one after the other. */
export function useMemberChanges(collectionId: number) {
  const { id: vaultId } = useVault();
  const latest = useRef(Promise.resolve());
  const key = keyOfCollection(vaultId, collectionId);

  const change = (
    what: string,
    draw: (shown: FilledCollection) => Partial<FilledCollection>,
    save: () => Promise<unknown>,
  ) => {
    void queryClient.cancelQueries({ queryKey: key });
    queryClient.setQueryData<FilledCollection>(key, (shown) => shown && { ...shown, ...draw(shown) });
    // What is saved is read again by itself.
    latest.current = latest.current.then(save).then(
      () => undefined,
      (error: unknown) => {
        notify("error", `${what} ${explainBriefly(error)}`);
        void queryClient.invalidateQueries({ queryKey: key });
      },
    );
  };

  /** Where the other one is gone meanwhile, it comes to the end. */
  const putBack = (item: Item, behind: Item | undefined) =>
    change(
      "The entry could not be added again.",
      ({ liveItems, tombstonedItems }) => ({
        liveItems: placeBehind([...liveItems, { ...item, state: "live" }], item, behind),
        tombstonedItems: tombstonedItems.filter(({ _id }) => _id !== item._id),
      }),
      async () => {
        await addToCollection(vaultId, { _id: collectionId }, [toNamedBlock(item)]);
        await moveInCollection(vaultId, collectionId, item, behind);
      },
    );

  return {
    /** Behind another one, or to the beginning. */
    move: (item: Item, behind: Item | undefined) =>
      change(
        "The entry could not be moved.",
        ({ liveItems }) => ({ liveItems: placeBehind(liveItems, item, behind) }),
        () => moveInCollection(vaultId, collectionId, item, behind),
      ),

    /** Some of the items, in their order. */
    remove: (gone: Items, items: Items) => {
      const uids = gone.map(({ blockSourceUid }) => blockSourceUid);
      const isOne = gone.length === 1;
      change(
        `${isOne ? "The entry" : "The entries"} could not be taken out.`,
        ({ liveItems }) => ({ liveItems: without(liveItems, uids) }),
        () => removeFromCollection(vaultId, collectionId, uids),
      );
      const undo = () => {
        for (const item of gone) putBack(item, items[items.indexOf(item) - 1]);
      };
      const what = isOne
        ? "Taken out of the collection"
        : `Took ${countOf(gone.length, "entry", "entries")} out`;
      notify("success", what, { action: { label: "Undo", run: undo } });
    },

    /** A vanished entry that the vault has again. */
    addAgain: (item: Item, items: Items) =>
      putBack(
        item,
        items.findLast(({ position }) => position < item.position),
      ),

    /** Vanished entries, one or several of them. */
    forget: (gone: Items) => {
      const uids = gone.map(({ blockSourceUid }) => blockSourceUid);
      change(
        "The entries could not be taken out.",
        ({ tombstonedItems }) => ({ tombstonedItems: without(tombstonedItems, uids) }),
        () => removeFromCollection(vaultId, collectionId, uids),
      );
      const undo = async () => {
        await addToCollection(vaultId, { _id: collectionId }, gone.map(toNamedBlock));
        await markVanished(vaultId, collectionId);
      };
      notify("success", `Took out ${countOf(gone.length, "vanished entry", "vanished entries")}`, {
        action: {
          label: "Undo",
          run: () => change("The entries could not be added again.", () => ({}), undo),
        },
      });
    },
  };
}

export type MemberChanges = ReturnType<typeof useMemberChanges>;

const toNamedBlock = ({ blockSourceUid, datastoreId }: Item) => ({ blockSourceUid, datastoreId });

const without = (items: Items, uids: readonly string[]): Item[] => {
  const gone = new Set(uids);
  return items.filter(({ blockSourceUid }) => !gone.has(blockSourceUid));
};

/** Nothing moves where the other one is gone. */
function placeBehind(items: Items, item: Item, behind: Item | undefined): Item[] {
  const moved = items.find(({ blockSourceUid }) => blockSourceUid === item.blockSourceUid);
  const others = without(items, [item.blockSourceUid]);
  const place = others.findIndex(({ blockSourceUid }) => blockSourceUid === behind?.blockSourceUid);
  return moved && (place >= 0 || !behind) ? others.toSpliced(place + 1, 0, moved) : [...items];
}
