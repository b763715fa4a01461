import { MATERIALIZE_QUERIES } from "./materialize/materialize-queries.ts";
import { listCollectionRows } from "./records/collection-list.ts";
import { findVanishedItems } from "./resolution/find-vanished-items.ts";
import { readGovernedCollection } from "./resolution/read-governed-collection.ts";
import { readItems } from "./resolution/read-items.ts";

/** What of collections is read in the thread of a vault. */
export const COLLECTION_QUERIES = {
  listedCollections: listCollectionRows,
  governedCollection: readGovernedCollection,
  collectionItems: readItems,
  vanishedItems: findVanishedItems,
  ...MATERIALIZE_QUERIES,
};
