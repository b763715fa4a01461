import type { SourceSelector } from "../../../../shared/context-packages/source-selector.ts";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type { ExportSelection } from "../../../../shared/exports/export-selection.ts";
import { titleOf } from "../../../../shared/reading/title-of.ts";
import { selectChosen } from "../packages/gather-passages.ts";
import { fetchChosen, readChosenIds } from "../reading/fetch-chosen.ts";
import type { ExportSubject } from "./export-request.ts";

/** Entries of one source can take every form. Others are put together as Markdown, with a folder for each source. */
export type ExportPlan = {
  /** What it is called from then on. */
  readonly name: string;
} & (
  | { readonly datastore: UiDatastore; readonly selection?: ExportSelection }
  | { readonly selectors: SourceSelector[] }
);

/** So many are looked up to see whether they are of one source. */
const MOST_LOOKED_UP = 100;

export async function planExport(
  subject: ExportSubject,
  database: string,
  datastores: readonly UiDatastore[],
): Promise<ExportPlan> {
  if ("datastore" in subject) return { ...subject, name: subject.datastore.name };
  if ("collection" in subject) {
    const { guid: collectionGuid, name } = subject.collection;
    return { name, selectors: [{ type: "collection", collectionGuid, includeTombstones: true }] };
  }
  const { what } = subject.entries;
  const name = what.charAt(0).toUpperCase() + what.slice(1);
  const chosen = await readChosenIds(subject.entries);
  if (chosen.length <= MOST_LOOKED_UP) {
    const found = await fetchChosen(database, chosen);
    const data = chosen.flatMap((id) => found.get(id) ?? []);
    const ids = new Set(data.map(({ datastoreId }) => datastoreId));
    const datastore = datastores.find(({ _id }) => ids.has(_id));
    if (datastore && ids.size === 1 && data.length === chosen.length) {
      const blockIds = data.map(({ _id }) => _id);
      const hierarchy = { mode: "entry-descendants" } as const;
      return {
        name: data.length === 1 ? titleOf(data[0]!) : name,
        datastore,
        selection: { type: "block-ids", blockIds, hierarchy },
      };
    }
  }
  return { name, selectors: selectChosen(chosen) };
}
