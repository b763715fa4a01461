/*
 * Turns what the user asked to export into a plan: either one datastore, perhaps with a selection,
 * or a list of selectors. The dialog offers the choice of formats only for the first kind. Whole
 * sources and collections are planned from the subject alone, while chosen entries and project
 * writing need lookups in the vault. Documents being written are saved before a plan that covers
 * them is returned. Errors thrown here reach the dialog through its planning query.
 */
import { DataGridIpcChannel } from "../../../../shared/channels/data-grid.ts";
import type { QueryGroupsRequest } from "../../../../shared/data-grid/data-grid-requests.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { ExportSelection } from "../../../../shared/exports/export-selection.ts";
import type { ExportSelector } from "../../../../shared/exports/export-selector.ts";
import { titleOf } from "../../../../shared/reading/title-of.ts";
import { ask } from "../bridge/ask.ts";
import { countOf } from "../formats/numbers.ts";
import { selectBlocks } from "../packages/gather-passages.ts";
import { saveDocuments } from "../projects/documents/document-sessions.ts";
import { findFirst } from "../queries/find-first.ts";
import { fetchChosen } from "../reading/fetch-chosen.ts";
import type { ExportSubject } from "./export-request.ts";

/** Entries of one source can take every form. Others are put together as Markdown, with a folder for each source. */
export type ExportPlan = {
  /** What it is called from then on. */
  readonly name: string;
} & (
  | { readonly datastore: UiDatastore; readonly selection?: ExportSelection }
  | { readonly selectors: ExportSelector[] }
);

export async function planExport(
  subject: ExportSubject,
  database: string,
  datastores: readonly UiDatastore[],
): Promise<ExportPlan> {
  // No selection is set, which stands for the source as a whole.
  if ("datastore" in subject) return { ...subject, name: subject.datastore.name };
  if ("sources" in subject) return planSources(subject, database);
  if ("collection" in subject) {
    const { guid: collectionGuid, name } = subject.collection;
    return { name, selectors: [{ type: "collection", collectionGuid, includeTombstones: true }] };
  }
  if ("project" in subject) return planWriting(subject, database);
  const { what } = subject.entries;
  // The wording is made for the middle of a sentence, but the name stands by itself: "chosen
  // notes" becomes "Chosen notes".
  const name = what.charAt(0).toUpperCase() + what.slice(1);
  // Duplicates have to go, because findSourceOfAll compares the number of ids with a count of
  // blocks. The ids 7, 7 and 9 would be three against two blocks, and their common source would be
  // missed.
  const blockIds = [...new Set(await subject.entries.readBlockIds())];
  const source = await findSourceOfAll(database, blockIds);
  const datastore = datastores.find(({ _id }) => _id === source);
  // Also taken when the common source isn't among the given datastores, so such entries can still
  // be exported through selectors.
  if (!datastore) return { name, selectors: selectBlocks(blockIds) };
  // A single entry lends the export its own title. If it can't be found, the general name remains.
  const [only] = blockIds.length === 1 ? await fetchChosen(database, blockIds) : [];
  return { name: only ? titleOf(only) : name, datastore, selection: { type: "block-ids", blockIds } };
}

async function planSources(
  { sources }: Extract<ExportSubject, { sources: unknown }>,
  vaultId: string,
): Promise<ExportPlan> {
  if (sources === "all") {
    // Awaited before the plan is returned, as projects belong to "all" and their latest text
    // should be stored by then.
    await saveDocuments({ vaultId });
    return { name: "Everything", selectors: [{ type: "whole-sources" }] };
  }
  const datastoreIds = sources.map(({ _id }) => _id);
  return { name: countOf(sources.length, "source"), selectors: [{ type: "whole-sources", datastoreIds }] };
}

/** The project's own documents, or one of them. The sources that it covers are exported by themselves. */
async function planWriting(
  { project, document }: Extract<ExportSubject, { project: unknown }>,
  database: string,
): Promise<ExportPlan> {
  const { _id: projectId, name, embeddedDatastoreId } = project;
  // Comes before both lookups, so that they read the state after saving.
  await saveDocuments({ vaultId: database, projectId });
  const found = await findFirst(database, "datastores", [
    { field: "_id", operator: "eq", value: embeddedDatastoreId },
  ]);
  if (!found) throw new Error("The project is gone.");
  // The datastore gets the project's name, which is the one that the user knows.
  const datastore = { ...found, name };
  if (!document) return { name, datastore };
  // Within the project's datastore, the document's id is found as the sourceUid of a block. The
  // selection needs that block's own id.
  const root = await findFirst(database, "blocks", [
    { field: "datastoreId", operator: "eq", value: embeddedDatastoreId },
    { field: "sourceUid", operator: "eq", value: document.id },
  ]);
  if (!root) throw new Error("The document is gone.");
  return { name: document.name, datastore, selection: { type: "block-ids", blockIds: [root._id] } };
}

/** Nothing if they are of several, or if some are gone. */
async function findSourceOfAll(database: string, blockIds: readonly number[]): Promise<unknown> {
  const request: QueryGroupsRequest = {
    database,
    entity: "blocks",
    groupField: "datastoreId",
    filters: [{ field: "_id", operator: "in", value: blockIds }],
  };
  const { groups } = await ask(DataGridIpcChannel.QUERY_GROUPS, request);
  // The first group must account for every id. Five ids in one source give a count of 5 and its
  // id; split into 3 and 2, or with one gone, the count falls short and the result is undefined.
  // No ids and no groups also end as undefined.
  return groups[0]?.count === blockIds.length ? groups[0].value : undefined;
}
