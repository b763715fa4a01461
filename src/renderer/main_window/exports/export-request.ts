import type { ListedCollection } from "../../../../shared/collections/collection-record.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { DocumentView } from "../../../../shared/projects/project-documents.ts";
import type { ProjectResponse } from "../../../../shared/projects/project-record.ts";
import { Store } from "../bridge/store.ts";
import { onceFocusReturned } from "../primitives/once-focus-returned.ts";
import type { ChosenEntries } from "../reading/chosen-entries.ts";

/**
 * A source or a collection as a whole, what is written in a project, or entries from anywhere. "all" are the sources and
 * projects of the vault.
 */
export type ExportSubject =
  | { readonly sources: "all" | readonly UiDatastore[] }
  | { readonly datastore: UiDatastore }
  | { readonly collection: Pick<ListedCollection, "guid" | "name"> }
  | { readonly project: WrittenProject; readonly document?: Pick<DocumentView, "id" | "name"> }
  | { readonly entries: ChosenEntries };

type WrittenProject = Pick<ProjectResponse, "_id" | "name" | "embeddedDatastoreId">;

/** What is about to be exported, if anything is. */
export const exportRequest = new Store<ExportSubject | null>(null);

export const askToExportEverything = (): void => askToExport({ sources: "all" });

export const askToExport = (subject: ExportSubject): void =>
  onceFocusReturned(() => exportRequest.set(subject));
