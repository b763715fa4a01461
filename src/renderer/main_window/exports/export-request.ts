import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { Store } from "../bridge/store.ts";
import { onceFocusReturned } from "../primitives/once-focus-returned.ts";
import type { ChosenEntries } from "../reading/chosen-entries.ts";

/** A source or a collection as a whole, or entries from anywhere. */
export type ExportSubject =
  | { readonly datastore: UiDatastore }
  | { readonly collection: Pick<ListedCollection, "guid" | "name"> }
  | { readonly entries: ChosenEntries };

/** What is about to be exported, if anything is. */
export const exportRequest = new Store<ExportSubject | null>(null);

export const askToExport = (subject: ExportSubject): void =>
  onceFocusReturned(() => exportRequest.set(subject));
