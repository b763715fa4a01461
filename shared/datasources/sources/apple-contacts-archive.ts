import type { ImportableDatasource } from "../datasource-descriptor.ts";

export const APPLE_CONTACTS_ARCHIVE: ImportableDatasource = {
  id: "apple-contacts-archive",
  name: "Apple Contacts",
  icon: "contact",
  entry: ["contact", "contacts"],
  aliases: ["abbu", "apple-contacts"],
  textFormat: "plain",
  importer: {
    name: "Apple Contacts Archive",
    supportedTypes: ["abbu"],
    supportsDirectory: "both",
    isInParts: true,
    guide: {
      brings: "Your contacts with their numbers and mail addresses",
      steps: [
        "In Contacts on your Mac, open the menu File, and choose Export, then Contacts Archive. Then choose that archive (.abbu).",
        "For an iPhone, connect it to the Finder, iTunes or Apple Devices, and make a backup on this computer with “Encrypt local backup” switched off. Then choose the folder of that backup.",
        "For pictures, postal addresses and notes, choose Export vCard instead, and import that as contact cards.",
      ],
      mainFile: {
        name: "file “AddressBook” and no “Manifest.db” of a backup",
        pattern: /\.abbu$|^AddressBook(-v\d+\.abcddb|\.sqlitedb)$|^Manifest\.db$/i,
        holds: "Contacts",
      },
    },
    manifest: {
      version: "1.0.0",
      capabilities: ["contacts", "source-archive"],
      metadataDomainType: "contact",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: ["macos-addressbook", "backup-addressbook", "mixed-addressbooks"],
      archivePolicy: "full",
    },
  },
};
