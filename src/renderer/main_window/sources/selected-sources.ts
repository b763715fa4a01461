import { Store } from "../bridge/store.ts";

/** The GUIDs of the sources that are selected in the table. They stay so while another screen is looked at. */
export const selectedSources = new Store<ReadonlySet<string>>(new Set());

export const clearSelection = (): void => selectedSources.set(new Set());
