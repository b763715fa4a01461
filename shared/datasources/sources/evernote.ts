import type { KnownDatasource } from "../datasource-descriptor.ts";

export const EVERNOTE: KnownDatasource = {
  id: "evernote",
  name: "Evernote",
  icon: "notebook-text",
  entry: ["note", "notes"],
  aliases: [],
};
