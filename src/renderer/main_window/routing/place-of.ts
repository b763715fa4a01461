import { type Route, useRoute } from "./route.ts";

/** Screens that show several places: each source, project and collection is one of its own. */
const SHARED_SCREENS = ["browse", "projects", "collections"];

/** What people take for one place, whatever is open in it: "ask", "browse/7". */
export function placeOf({ parts: [screen = "", id], params }: Route): string {
  if (id === undefined) return screen;
  // A source is the same place, whether one reads in it or about it.
  const shown = screen === "sources" ? "browse" : screen;
  const isOfAll = params.in === "all" || !SHARED_SCREENS.includes(shown);
  return isOfAll ? shown : `${shown}/${id}`;
}

/** The place where one is. */
export const usePlace = (): string => placeOf(useRoute());
