import type { ImportableDatasource } from "../datasource-descriptor.ts";

export const APPLE_NOTES: ImportableDatasource = {
  id: "apple-notes",
  name: "Apple Notes",
  icon: "sticky-note",
  entry: ["note", "notes"],
  aliases: ["applenotes"],
  keptSettings: [
    "includeDeleted",
    "includeLocked",
    "includeAttachments",
    "preserveFormatting",
    "copyAttachmentFiles",
    "includeFallbackImages",
    "attachmentSizeLimit",
  ],
  textFormat: "plain",
  importer: {
    supportedTypes: ["sqlite", "db"],
    supportsDirectory: false,
    follows: "place",
    guide: {
      brings:
        "Your notes from a Mac or an iPhone, with their folders, tags, tables, drawings and attachments",
      steps: [
        "On a Mac, allow Kestrune to read them: open System Settings, Privacy & Security, Full Disk Access, switch it on for Kestrune, and start Kestrune again. Then choose the file “NoteStore.sqlite” in the folder “Group Containers/group.com.apple.notes” of your Library.",
        "For an iPhone, connect it to the Finder, iTunes or Apple Devices, and make a backup on this computer with “Encrypt local backup” switched off. Then choose the file “Manifest.db” in the folder of that backup.",
        "Both stay as they are, and Notes can be open meanwhile. Of locked notes only the titles come along.",
      ],
      mainFile: {
        name: "database of Notes and no “Manifest.db” of a backup",
        pattern: /^(?:NoteStore\.sqlite|Manifest\.db)$/,
        isInUse: true,
        holds: "Notes",
      },
    },
    manifest: {
      version: "2.0.0",
      capabilities: ["notes", "resources", "source-archive"],
      metadataDomainType: "note",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: ["notestore-macos26", "notestore-macos27"],
      archivePolicy: "full",
    },
  },
};
