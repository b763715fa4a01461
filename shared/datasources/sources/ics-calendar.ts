import type { KnownDatasource } from "../datasource-descriptor.ts";

export const ICS_CALENDAR: KnownDatasource = {
  id: "ics-calendar",
  name: "Calendar",
  icon: "calendar",
  entry: ["event", "events"],
  aliases: ["ics", "calendar"],
};
