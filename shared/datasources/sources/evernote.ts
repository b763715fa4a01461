import type { ImportableDatasource } from "../datasource-descriptor.ts";

export const EVERNOTE: ImportableDatasource = {
  id: "evernote",
  name: "Evernote",
  icon: "notebook-text",
  entry: ["note", "notes"],
  aliases: [],
  // Its blocks hold the markup of Evernote, which is read in a way of its own.
  textFormat: "plain",
  importer: {
    supportedTypes: ["enex"],
    supportsDirectory: false,
    supportsMultipleFiles: true,
    isInParts: true,
    countsExports: true,
    guide: {
      brings: "Your notes with their tags, tasks, pictures and files",
      steps: [
        "In Evernote on a computer, open the menu of a notebook, choose Export, and ENEX as the format. Tick all details that it offers.",
        "Do so for each notebook. Evernote exports no more than some notes at once from a selection, but all of a notebook.",
        "Choose the .enex files. Those that you choose together become one source.",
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
