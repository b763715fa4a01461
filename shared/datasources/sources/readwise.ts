import type { KnownDatasource } from "../datasource-descriptor.ts";

export const READWISE: KnownDatasource = {
  id: "readwise",
  name: "Readwise",
  icon: "highlighter",
  entry: ["highlight", "highlights"],
  aliases: ["readwise-highlights-remote", "readwise-reader-remote"],
};
