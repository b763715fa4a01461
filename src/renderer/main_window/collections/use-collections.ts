/*
 * Reads collections from the vault through cached queries. Both list hooks share one cache entry
 * that holds collections of every status, and each narrows it with its own selector, so using both
 * needs no second entry. A single collection with its entries is cached apart, under its own id.
 */
import { useQuery } from "@tanstack/react-query";
import { CollectionEntity, CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import type { ReadCollection } from "../../../../shared/collections/collection-results.ts";
import { ask } from "../bridge/ask.ts";
import { compareNames } from "../formats/compare-names.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";

export type FilledCollection = Extract<ReadCollection, { success: true }>;

/** The collections of the vault by name, the archived ones too. */
export const useCollections = () => useList(selectAll);

/** Those that are in use. */
export const useActiveCollections = () => useList(selectActive);

/**
 * Drafts are dropped here, so neither list shows them. Sorting makes a new array and leaves the
 * cached one as it was.
 */
const selectAll = (collections: readonly ListedCollection[]) =>
  collections
    .filter(({ status }) => status !== "draft")
    .toSorted((one, other) => compareNames(one.name, other.name));
/**
 * Filtering keeps the order by name that selectAll made.
 */
const selectActive = (collections: readonly ListedCollection[]) =>
  selectAll(collections).filter(({ status }) => status === "active");

/**
 * The selectors are constants of the module: a function made anew in each render would be run
 * again each time.
 */
function useList(select: typeof selectAll) {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, CollectionEntity.COLLECTIONS],
    queryFn: async () => (await ask(CollectionIpcChannel.LIST, { vaultId, status: "all" })).collections,
    select,
  });
}

/**
 * The vault's id keeps equal collection ids of two vaults apart.
 */
export const keyOfCollection = (vaultId: string, collectionId: number) => [
  QueryFamily.CONTENT,
  vaultId,
  CollectionEntity.ITEMS,
  collectionId,
];

/** One collection with the places of its entries. */
export function useCollection(collectionId: number) {
  const { id: vaultId } = useVault();
  return useQuery({
    queryKey: keyOfCollection(vaultId, collectionId),
    queryFn: () => ask(CollectionIpcChannel.READ, { vaultId, collectionId }),
    // Comparing ten thousand entries takes longer than drawing those in sight.
    structuralSharing: false,
  });
}
