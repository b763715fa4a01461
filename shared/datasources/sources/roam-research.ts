/*
 * Describes Roam graphs as an importable source that takes two file types, EDN and MessagePack,
 * and whose text is declared as Markdown.
 */
import type { ImportableDatasource } from "../datasource-descriptor.ts";

/**
 * The last guide step names both types, so it has to keep in step with supportedTypes. The
 * compatibility range has no upper end: 1.0.0 is in it, and so are 3.0.0 and whatever follows.
 */
export const ROAM_RESEARCH: ImportableDatasource = {
  id: "roam-research",
  name: "Roam Research",
  icon: "network",
  entry: ["page", "pages"],
  aliases: ["roam"],
  textFormat: "markdown",
  importer: {
    supportedTypes: ["edn", "msgpack"],
    supportsDirectory: false,
    follows: "account",
    guide: {
      brings: "The pages of a graph with the outline of their blocks, their links, references and attributes",
      steps: [
        "In Roam, open the menu in the upper right corner and choose Export All.",
        "Choose EDN as the format.",
        "Choose what you get, as it is. The backups that Roam’s desktop program keeps can be chosen as well; those that end in .msgpack bring the pictures of this computer, too.",
      ],
    },
    manifest: {
      version: "3.0.0",
      capabilities: ["notes", "resources", "source-archive"],
      metadataDomainType: "note",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0"],
      archivePolicy: "full",
    },
  },
};
