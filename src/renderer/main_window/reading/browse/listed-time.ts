import { CALENDARS } from "../../../../../shared/datasources/entries-apart.ts";
import { isMailbox } from "../written-time.ts";
import type { BrowseRoute } from "./browse-route.ts";
import type { TimeField } from "./month-marks.ts";

export const isOfCalendars = (datasourceName = ""): boolean => CALENDARS.kinds.includes(datasourceName);

/** The time by which a list or table of a source goes once somebody asks for one. */
export function timeOfListed({ from, to }: BrowseRoute, datasourceName = ""): TimeField {
  // Mail programs note that a mail was changed when it was only read or moved.
  if (isMailbox(datasourceName)) return "createdTime";
  // Whoever asks for a time means the appointments, and not their calendars.
  return isOfCalendars(datasourceName) && (from || to) ? "startDate" : "editedTime";
}
