import type { KnownDatasource } from "../datasource-descriptor.ts";

export const CSV: KnownDatasource = {
  id: "csv",
  name: "CSV",
  icon: "table",
  entry: ["row", "rows"],
  aliases: [],
};
