import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { Selection } from "../primitives/selection.ts";

/** By its GUID, which no source of another vault has. */
export interface SelectableSource {
  readonly _id: string;
  readonly datastore: UiDatastore;
}

/** The sources that are selected in the table. They stay so while another screen is looked at. */
export const selectedSources = new Selection<SelectableSource>();
