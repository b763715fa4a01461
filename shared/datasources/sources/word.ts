import type { KnownDatasource } from "../datasource-descriptor.ts";

export const WORD: KnownDatasource = {
  id: "word",
  name: "Word",
  icon: "file-type",
  entry: ["document", "documents"],
  aliases: ["docx"],
};
