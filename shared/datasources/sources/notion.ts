import type { KnownDatasource } from "../datasource-descriptor.ts";

export const NOTION: KnownDatasource = {
  id: "notion",
  name: "Notion",
  icon: "notebook-text",
  entry: ["page", "pages"],
  aliases: [],
  textFormat: "markdown",
};
