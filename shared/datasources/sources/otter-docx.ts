import { BROUGHT_BY_OTHERS } from "../../imports/brought-by-others.ts";
import type { ImportableDatasource } from "../datasource-descriptor.ts";

export const OTTER_DOCX: ImportableDatasource = {
  id: "otter-docx",
  name: "Otter (Word export)",
  icon: "audio-lines",
  entry: ["transcript", "transcripts"],
  aliases: ["otter-docx-folder"],
  keptSettings: [BROUGHT_BY_OTHERS],
  textFormat: "plain",
  importer: {
    name: "Otter DOCX",
    supportedTypes: ["docx"],
    supportsDirectory: true,
    supportsMultipleFiles: false,
    isInParts: true,
    guide: {
      brings: "Your meetings with their transcripts, takeaways, recordings and pictures",
      steps: [
        "In Otter, open a conversation, then its menu, and choose Export. Several can be selected in the list.",
        "Choose DOCX as the format. You can export the takeaways and the audio, too.",
        "Put all files into one folder, without renaming them, and choose that here.",
      ],
    },
    manifest: {
      version: "2.0.0",
      capabilities: ["conversations", "resources", "source-archive"],
      metadataDomainType: "conversation",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <2.0.0"],
      archivePolicy: "full",
    },
  },
};
