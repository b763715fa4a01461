import type { ImportableDatasource } from "../datasource-descriptor.ts";

export const MBOX: ImportableDatasource = {
  id: "mbox",
  name: "Mail archive",
  icon: "mail",
  entry: ["message", "messages"],
  aliases: ["mbox-email"],
  // The bodies of its messages are turned into markdown.
  textFormat: "markdown",
  importer: {
    name: "Mbox",
    supportedTypes: ["mbox"],
    supportsDirectory: "both",
    supportsMultipleFiles: false,
    isInParts: true,
    guide: {
      brings: "Your mails with their senders, recipients, dates and attachments",
      steps: [
        "Export your mails as mbox: in Gmail at takeout.google.com, in Apple Mail by Export Mailbox in the menu Mailbox.",
        "Thunderbird keeps such files in its profile, one for each folder, without an ending.",
        "Choose what you get, as it is: a file, a folder or an archive.",
      ],
      mainFile: { name: "mbox file", pattern: /^mbox$|\.mbox$/i, holds: "Messages", isWhole: true },
    },
    manifest: {
      version: "4.0.0",
      capabilities: ["emails", "resources", "source-archive"],
      metadataDomainType: "email",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <2.0.0"],
      archivePolicy: "full",
    },
  },
};
