import type { KnownDatasource } from "../datasource-descriptor.ts";

export const OBSIDIAN: KnownDatasource = {
  id: "obsidian",
  name: "Obsidian",
  icon: "network",
  entry: ["note", "notes"],
  aliases: [],
  textFormat: "markdown",
};
