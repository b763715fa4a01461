/*
 * Holds the one question about collections that is open, or null, in a store that any menu or
 * button can set and CollectionDialogs watches. A new question replaces the one before it.
 */
import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import { Store } from "../bridge/store.ts";
import { onceFocusReturned } from "../primitives/once-focus-returned.ts";
import type { ChosenEntries } from "../reading/chosen-entries.ts";

/** What the user is asked about collections, wherever they chose it. */
export type CollectionQuestion =
  | { readonly kind: "create" }
  | { readonly kind: "fill"; readonly entries: ChosenEntries }
  | { readonly kind: "delete-several"; readonly collections: readonly ListedCollection[] }
  | { readonly kind: "describe" | "link" | "delete"; readonly collection: ListedCollection };

export const collectionQuestion = new Store<CollectionQuestion | null>(null);

/**
 * The store is set in a callback, so callers shouldn't count on it holding the question when this
 * returns.
 */
export const askAboutCollection = (question: CollectionQuestion): void =>
  onceFocusReturned(() => collectionQuestion.set(question));
