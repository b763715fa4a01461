import { Store } from "../bridge/store.ts";

/** What has been chosen and typed for the next import. It stays until that import has started. */
export interface ImportDraft {
  /** Of the file or folder. */
  readonly path: string;
  /** None while the suggested name will do. */
  readonly name?: string;
  readonly description: string;
  /** The GUID of the datastore to update, or null for a new one. None while the user hasn't decided. */
  readonly target?: string | null;
  /** The import that came to nothing and is made good by this one. */
  readonly repeats?: string;
}

export const EMPTY_DRAFT: ImportDraft = { path: "", description: "" };

export const draftStore = new Store<ImportDraft>(EMPTY_DRAFT);

export const changeDraft = (change: Partial<ImportDraft>): void =>
  draftStore.set((draft) => ({ ...draft, ...change }));
