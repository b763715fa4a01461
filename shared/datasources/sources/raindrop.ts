import type { KnownDatasource } from "../datasource-descriptor.ts";

export const RAINDROP: KnownDatasource = {
  id: "raindrop",
  name: "Raindrop",
  icon: "bookmark",
  entry: ["bookmark", "bookmarks"],
  aliases: ["raindrop.io", "raindrop-api", "raindrop-csv"],
};
