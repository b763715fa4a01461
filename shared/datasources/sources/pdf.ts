import type { KnownDatasource } from "../datasource-descriptor.ts";

export const PDF: KnownDatasource = {
  id: "pdf",
  name: "PDF",
  icon: "book-open",
  entry: ["document", "documents"],
  aliases: [],
};
