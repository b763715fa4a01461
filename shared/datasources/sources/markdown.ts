import type { KnownDatasource } from "../datasource-descriptor.ts";

export const MARKDOWN: KnownDatasource = {
  id: "markdown",
  name: "Markdown",
  icon: "file-text",
  entry: ["document", "documents"],
  aliases: ["md"],
  textFormat: "markdown",
};
