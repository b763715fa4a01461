/*
 * Turns a collection into entries: its blocks as included, items that are gone as tombstoned, and
 * omitted ones as denied. An unknown collection gives a single missing entry and a warning, so
 * that the other selectors still count.
 */
import type { SourceSelector } from "../../../../../shared/context-packages/source-selector.ts";
import { readGovernedCollection } from "../../collections/resolution/read-governed-collection.ts";
import type { SelectionView, SelectorAnswer, SourceEntry } from "./source-entry.ts";

export function resolveCollectionSelector(
  { vault, vaultId, reader }: SelectionView,
  { collectionGuid: guid, includeTombstones }: Extract<SourceSelector, { readonly type: "collection" }>,
): SelectorAnswer {
  const kind = "collection-item";
  const sourceId = `collection:${guid}`;
  // Only what the collection names is asked for here.
  const scope = { reader, room: { most: 0, mostOfEach: 0 } };
  const found = readGovernedCollection(vault, { vaultId, guid, scope });
  if (!found) {
    const message = "Collection selector did not resolve to a collection.";
    return {
      entries: [{ sourceId, kind, status: "missing", reason: "collection not found" }],
      warning: { code: "collection-not-found", message, sourceId },
    };
  }
  // `owners` runs parallel to `projectionSources`: the datastore of a block is found by the same
  // index.
  const { collection, projectionSources, owners, tombstones, omittedItems } = found;
  // Lost items are named by collection and source uid, as there is no block id to name them by.
  const toLostEntry = (
    status: "tombstoned" | "denied",
    { blockSourceUid: sourceUid, reason }: { readonly blockSourceUid: string; readonly reason: string },
  ): SourceEntry => ({ sourceId: `${sourceId}:sourceUid:${sourceUid}`, kind, status, sourceUid, reason });
  // Tombstones are listed only on request, but a `liveness-gap` among them is reported either way,
  // and then with all tombstones of the collection.
  return {
    entries: [
      ...projectionSources.map(
        ({ blockId }, index): SourceEntry => ({
          sourceId: `block:${blockId}`,
          kind,
          status: "included",
          blockId: Number(blockId),
          datastoreId: Number(owners[index]!.datastoreId),
        }),
      ),
      ...(includeTombstones ? tombstones.map((item) => toLostEntry("tombstoned", item)) : []),
      ...omittedItems.map((item) => toLostEntry("denied", item)),
    ],
    ...(tombstones.some(({ reason }) => reason === "liveness-gap") && {
      incompleteCollection: { collection, tombstones },
    }),
  };
}
