import { BROUGHT_BY_OTHERS } from "../../imports/brought-by-others.ts";
import type { ImportableDatasource } from "../datasource-descriptor.ts";

export const OTTER: ImportableDatasource = {
  id: "otter",
  name: "Otter",
  icon: "audio-lines",
  entry: ["transcript", "transcripts"],
  aliases: [],
  keptSettings: ["delimiters", BROUGHT_BY_OTHERS],
  textFormat: "plain",
  importer: {
    supportedTypes: ["txt"],
    supportsDirectory: true,
    isInParts: true,
    guide: {
      brings: "What was said in your meetings, with its speakers and times",
      steps: [
        "In Otter, open a conversation, then its menu, and choose Export. Several can be selected in the list.",
        "Choose TXT as the format, with speaker names and timestamps.",
        "Put the text files into one folder, and choose that here. Folders in it count as well.",
      ],
    },
    manifest: {
      version: "2.0.0",
      capabilities: ["conversations", "source-archive"],
      metadataDomainType: "conversation",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <2.0.0"],
      archivePolicy: "full",
    },
  },
};
