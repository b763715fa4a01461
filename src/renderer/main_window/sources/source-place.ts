import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { Store } from "../bridge/store.ts";
import { goTo, parseRoute } from "../routing/route.ts";

type SourceId = Pick<UiDatastore, "_id">;

/** Whether somebody has asked for the history of the source that is shown. */
export const isHistoryWanted = new Store(false);

export const goToEntries = (source: SourceId): void => goWithin(source, undefined);

export const goToAbout = (source: SourceId): void => goWithin(source, "about");

export function goToHistory(source: SourceId): void {
  isHistoryWanted.set(true);
  goWithin(source, "about");
}

/** Whoever is on the page of the source keeps what is open, filtered and ordered there. */
function goWithin({ _id }: SourceId, view: "about" | undefined): void {
  const { path, parts, params } = parseRoute(window.location.hash);
  const isHere = parts[0] === "browse" && parts[1] === String(_id) && params.in !== "all";
  if (isHere) goTo(path, { ...params, view });
  else goTo(`/browse/${_id}`, { view });
}
