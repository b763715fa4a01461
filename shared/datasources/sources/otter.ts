import type { KnownDatasource } from "../datasource-descriptor.ts";

export const OTTER: KnownDatasource = {
  id: "otter",
  name: "Otter",
  icon: "audio-lines",
  entry: ["transcript", "transcripts"],
  aliases: [],
};
