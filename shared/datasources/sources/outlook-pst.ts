/*
 * Describes Outlook mailboxes as an importable source: how they are labelled, which files are
 * taken, what the user reads as a guide, and what the manifest declares. It is plain data, and the
 * type annotation has the compiler check its shape.
 */
import type { ImportableDatasource } from "../datasource-descriptor.ts";

/**
 * The importer has a label of its own, "PST", beside the name "Outlook". The compatibility range
 * takes in 1.0.0 and 1.9.3, but not 2.0.0.
 */
export const OUTLOOK_PST: ImportableDatasource = {
  id: "outlook-pst",
  name: "Outlook",
  icon: "mail",
  entry: ["message", "messages"],
  aliases: ["pst", "outlook"],
  textFormat: "plain",
  importer: {
    name: "PST",
    supportedTypes: ["pst"],
    supportsDirectory: false,
    isInParts: true,
    guide: {
      brings: "Your mails with their attachments, your appointments and your contacts",
      steps: [
        "In Outlook for Windows, open the menu File, and choose Open & Export, then Import/Export.",
        "Choose Export to a file, then Outlook Data File (.pst), then the mailbox with its subfolders.",
        "Choose the .pst file. Archives that Outlook has made by itself will do, too.",
      ],
    },
    manifest: {
      version: "1.0.0",
      capabilities: ["emails", "calendar", "contacts", "resources", "source-archive"],
      metadataDomainType: "email",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <2.0.0"],
      archivePolicy: "full",
    },
  },
};
