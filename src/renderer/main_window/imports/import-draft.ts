import { Store } from "../bridge/store.ts";
import type { ChosenOptions } from "./import-options.tsx";

/** What has been chosen and typed for the next import. It stays until that import has started. */
export interface ImportDraft {
  /** Of one file or folder, be it still typed, or of several that were chosen together. */
  readonly paths: readonly string[];
  /** None while the suggested name will do. */
  readonly name?: string;
  readonly description: string;
  /** The GUID of the datastore to update, or null for a new one. None while the user hasn't decided. */
  readonly target?: string | null | undefined;
  /** What of a service is to be fetched. None for the first that it offers. */
  readonly dataset?: string;
  /** What was chosen, by the setting of the importer. */
  readonly options?: ChosenOptions;
  /** Whether each of several files becomes a source. */
  readonly isPerFile?: boolean;
  /** The form that it was made for. None while that is still to be chosen. */
  readonly form?: string;
  /** The import that came to nothing and is made good by this one. */
  readonly repeats?: string;
}

export const EMPTY_DRAFT: ImportDraft = { paths: [], description: "" };

/** The kind of export for which a form is open. */
export const openForm = new Store<string | null>(null);

export const draftStore = new Store<ImportDraft>(EMPTY_DRAFT);

export const changeDraft = (change: Partial<ImportDraft>): void =>
  draftStore.set((draft) => ({ ...draft, ...change }));

/** What was chosen for one source must not end up in another. */
export const draftFor = (form: string, draft: ImportDraft): ImportDraft =>
  (draft.form ?? form) === form ? draft : EMPTY_DRAFT;

export const claimDraft = (form: string): void =>
  draftStore.set((draft) => ({ ...draftFor(form, draft), form }));

/** Keeps what was chosen for another kind of import to be made of it. */
export const releaseDraft = (): void => draftStore.set(({ paths }) => ({ ...EMPTY_DRAFT, paths }));
