import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { Store } from "../bridge/store.ts";
import { placeOf } from "../routing/place-of.ts";
import { returnTo } from "../routing/places.ts";
import { goTo, parseRoute } from "../routing/route.ts";

type SourceId = Pick<UiDatastore, "_id">;

/** Whether somebody has asked for the history of the source that is shown. */
export const isHistoryWanted = new Store(false);

/** As they were left. */
export function goToEntries(source: SourceId): void {
  const place = `/browse/${source._id}`;
  if (placeOf(parseRoute(window.location.hash)) !== placeOf(parseRoute(place))) returnTo(place);
  show(source, undefined);
}

export const goToAbout = (source: SourceId): void => show(source, "about");

export function goToHistory(source: SourceId): void {
  isHistoryWanted.set(true);
  show(source, "about");
}

/** Whoever is on the page of the source keeps what is open, filtered and ordered there. */
function show({ _id }: SourceId, wanted: "about" | undefined): void {
  const { path, parts, params } = parseRoute(window.location.hash);
  const isOnPage = parts[0] === "browse" && parts[1] === String(_id) && params.in !== "all";
  const view = wanted ?? (params.view === "about" ? undefined : params.view);
  if (isOnPage) goTo(path, { ...params, view });
  else goTo(`/browse/${_id}`, { view: wanted });
}
