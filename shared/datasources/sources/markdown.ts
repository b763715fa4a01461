import { BROUGHT_BY_OTHERS } from "../../imports/brought-by-others.ts";
import type { ImportableDatasource } from "../datasource-descriptor.ts";

export const MARKDOWN: ImportableDatasource = {
  id: "markdown",
  name: "Markdown",
  icon: "file-text",
  entry: ["note", "notes"],
  keptSettings: [BROUGHT_BY_OTHERS],
  aliases: ["md"],
  textFormat: "markdown",
  importer: {
    supportedTypes: ["md", "markdown"],
    supportsDirectory: "both",
    supportsMultipleFiles: true,
    isInParts: true,
    follows: "folder",
    isFolderInUse: true,
    guide: {
      brings: "Notes with their properties, pictures and attachments, and with the links between them",
      steps: [
        "Choose the folder in which your notes lie, such as a vault of Obsidian.",
        "Single notes can be chosen too. Their pictures only come along with the folder.",
        "Your files stay as they are. Choose the same folder again later, and only what has changed is brought in.",
      ],
    },
    manifest: {
      version: "2.0.0",
      capabilities: ["documents", "resources", "source-archive"],
      metadataDomainType: "document",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <2.0.0"],
      archivePolicy: "full",
    },
  },
};
