import type { ImportableDatasource } from "../datasource-descriptor.ts";

export const IMESSAGE: ImportableDatasource = {
  id: "imessage",
  name: "iMessage",
  icon: "message-circle",
  entry: ["chat", "chats"],
  aliases: [],
  keptSettings: ["enableContactMatching"],
  textFormat: "plain",
  importer: {
    name: "Messages",
    supportedTypes: ["db"],
    supportsDirectory: "both",
    options: [
      {
        setting: "enableContactMatching",
        label: "Show the names of your contacts",
        hint: "Takes them from the address book of the Mac or the backup, and brings the contacts too.",
        isOnAtFirst: true,
      },
    ],
    guide: {
      brings: "Your chats from a Mac or an iPhone, with their pictures, replies and reactions",
      steps: [
        "On a Mac, allow Kestrune to read them: open System Settings, Privacy & Security, Full Disk Access, switch it on for Kestrune, and start Kestrune again. Then choose the folder “Messages” in your Library.",
        "For an iPhone, connect it to the Finder, iTunes or Apple Devices, and make a backup on this computer with “Encrypt local backup” switched off. Then choose the folder of that backup.",
        "Both stay as they are, and Messages can be open meanwhile.",
      ],
      mainFile: {
        name: "database of Messages and no “Manifest.db” of a backup",
        pattern: /^(?:chat|Manifest)\.db$/,
        isInUse: true,
        holds: "Chats",
        neighbours: /^(?:chat\.db-wal|Manifest\.plist)$/,
      },
    },
    manifest: {
      version: "2.0.0",
      capabilities: ["conversations", "contacts", "resources", "source-archive"],
      metadataDomainType: "conversation",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: ["modern", "legacy"],
      archivePolicy: "full",
    },
  },
};
