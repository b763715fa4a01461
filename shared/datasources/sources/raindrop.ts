/*
 * Describes Raindrop bookmarks as an importable source that is marked as remote, and whose guide
 * leads the user through a CSV backup.
 */
import type { ImportableDatasource } from "../datasource-descriptor.ts";

/**
 * The compatibility list holds the tag "csv-v1" and not a version range as its sibling sources do,
 * so whoever reads these lists can't take each entry for a range.
 */
export const RAINDROP: ImportableDatasource = {
  id: "raindrop",
  name: "Raindrop",
  icon: "bookmark",
  entry: ["bookmark", "bookmarks"],
  aliases: ["raindrop.io", "raindrop-api", "raindrop-csv"],
  textFormat: "plain",
  importer: {
    supportedTypes: ["csv"],
    supportsDirectory: false,
    isRemote: true,
    follows: "account",
    guide: {
      brings: "Your bookmarks in their collections, with your notes and highlights",
      steps: [
        "In Raindrop, open Settings, then Backups, and choose Create New.",
        "Raindrop sends you a mail when the backup is ready. Download it as CSV.",
        "Choose the file here.",
      ],
    },
    manifest: {
      version: "1.0.0",
      capabilities: ["bookmarks", "highlights", "remote-api", "source-archive"],
      metadataDomainType: "bookmark",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: ["csv-v1"],
      archivePolicy: "full",
    },
  },
};
