import type { KnownDatasource } from "../datasource-descriptor.ts";

export const CHROMIUM_BOOKMARKS: KnownDatasource = {
  id: "chromium-bookmarks",
  name: "Browser bookmarks",
  icon: "bookmark",
  entry: ["bookmark", "bookmarks"],
  aliases: [],
};
