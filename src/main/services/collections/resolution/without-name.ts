import { type ReadingScope, readsAll } from "../../reading-scope/reading-scope.ts";
import type { GovernedCollection } from "./governed-collection.ts";

/** Nor is it told what has vanished: nobody knows any more whether that was closed. */
export function nameNothingLeftOut(found: GovernedCollection, reader: ReadingScope): GovernedCollection {
  if (readsAll(reader)) return found;
  return {
    ...found,
    tombstones: found.tombstones.map(withoutName),
    omittedItems: found.omittedItems.map(withoutName),
  };
}

export const withoutName = <Item extends { readonly position: number }>(item: Item) => ({
  ...item,
  blockSourceUid: `left-out:${item.position}`,
});
