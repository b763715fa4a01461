import { listCollectionRows } from "./records/collection-list.ts";
import { findVanishedItems } from "./resolution/find-vanished-items.ts";
import { readGovernedCollection } from "./resolution/read-governed-collection.ts";

/** What of collections is read in the thread of a vault. */
export const COLLECTION_QUERIES = {
  listedCollections: listCollectionRows,
  governedCollection: readGovernedCollection,
  vanishedItems: findVanishedItems,
};
