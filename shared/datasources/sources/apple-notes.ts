import type { KnownDatasource } from "../datasource-descriptor.ts";

export const APPLE_NOTES: KnownDatasource = {
  id: "apple-notes",
  name: "Apple Notes",
  icon: "sticky-note",
  entry: ["note", "notes"],
  aliases: ["applenotes"],
  keptSettings: [
    ...["includeDeleted", "includeLocked", "includeAttachments", "preserveFormatting"],
    ...["copyAttachmentFiles", "includeFallbackImages", "attachmentSizeLimit"],
  ],
};
