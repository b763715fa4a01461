import { useRef } from "react";
import { countOf } from "../formats/numbers.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import { queryClient } from "../queries/query-client.ts";
import { useVault } from "../queries/vault-context.ts";
import {
  addToCollection,
  keepInCollection,
  markVanished,
  moveInCollection,
  removeFromCollection,
  returnToCollection,
} from "./change-collection.ts";
import { type FilledCollection, keyOfCollection } from "./use-collections.ts";

type Items = FilledCollection["liveItems"];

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

  const putBack = (item: Items[number], place: number, count: number) =>
    change(
      "The entry could not be added again.",
      ({ liveItems, tombstonedItems }) => ({
        liveItems: liveItems.toSpliced(place, 0, { ...item, state: "live" }),
        tombstonedItems: tombstonedItems.filter(({ _id }) => _id !== item._id),
      }),
      () => returnToCollection(vaultId, collectionId, { uid: item.blockSourceUid, place, count }),
    );

  return {
    move: (from: number, to: number) =>
      change(
        "The entry could not be moved.",
        ({ liveItems }) => ({ liveItems: liveItems.toSpliced(from, 1).toSpliced(to, 0, liveItems[from]!) }),
        () => moveInCollection(vaultId, collectionId, from, to),
      ),

    /** Some of the items, in their order. */
    remove: (gone: Items, items: Items) => {
      const ids = new Set(gone.map(({ _id }) => _id));
      const isOne = gone.length === 1;
      change(
        `${isOne ? "The entry" : "The entries"} could not be taken out.`,
        ({ liveItems }) => ({ liveItems: liveItems.filter(({ _id }) => !ids.has(_id)) }),
        async () => {
          for (const { blockSourceUid } of gone) {
            await removeFromCollection(vaultId, collectionId, blockSourceUid);
          }
        },
      );
      const undo = () => {
        const places = new Map(items.map(({ _id }, place) => [_id, place]));
        for (const [index, item] of gone.entries()) {
          putBack(item, places.get(item._id)!, items.length - gone.length + index);
        }
      };
      const what = isOne
        ? "Taken out of the collection"
        : `Took ${countOf(gone.length, "entry", "entries")} out`;
      notify("success", what, { action: { label: "Undo", run: undo } });
    },

    /** A vanished entry that the vault has again. */
    addAgain: (item: Items[number], items: Items) =>
      putBack(item, items.filter(({ position }) => position < item.position).length, items.length),

    /** Vanished entries, one or all of them. */
    forget: (
      gone: Items,
      { liveItems, tombstonedItems }: Pick<FilledCollection, "liveItems" | "tombstonedItems">,
    ) => {
      const uids = gone.map(({ blockSourceUid }) => blockSourceUid);
      change(
        "The entries could not be taken out.",
        (shown) => ({ tombstonedItems: shown.tombstonedItems.filter((item) => !gone.includes(item)) }),
        () =>
          gone.length === tombstonedItems.length
            ? keepInCollection(
                vaultId,
                collectionId,
                liveItems.map(({ blockSourceUid }) => blockSourceUid),
              )
            : removeFromCollection(vaultId, collectionId, uids[0]!),
      );
      const undo = async () => {
        await addToCollection(vaultId, { _id: collectionId }, uids);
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
