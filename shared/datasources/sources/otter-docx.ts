import type { KnownDatasource } from "../datasource-descriptor.ts";

export const OTTER_DOCX: KnownDatasource = {
  id: "otter-docx",
  name: "Otter (Word export)",
  icon: "audio-lines",
  entry: ["transcript", "transcripts"],
  aliases: ["otter-docx-folder"],
};
