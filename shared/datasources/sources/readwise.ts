/*
 * Describes Readwise as an importable source with two datasets, the highlights and the articles
 * saved in Reader. Both share one guide and one manifest, so the manifest names the capabilities
 * of both.
 */
import type { ImportableDatasource } from "../datasource-descriptor.ts";

/**
 * Entries are called documents, while the manifest's domain type is "highlight": the two fields
 * are independent of each other. The manifest stands at 2.0.0 and its range ends before 3.0.0, so
 * 1.x and 2.x are both within it.
 */
export const READWISE: ImportableDatasource = {
  id: "readwise",
  name: "Readwise",
  icon: "highlighter",
  entry: ["document", "documents"],
  aliases: ["readwise-highlights-remote", "readwise-reader-remote"],
  textFormat: "plain",
  keptSettings: ["dataset"],
  importer: {
    supportedTypes: ["csv"],
    supportsDirectory: false,
    isRemote: true,
    datasets: [
      {
        id: "highlights",
        name: "Highlights",
        brings: "What you have marked in books, articles and podcasts, with your notes.",
      },
      {
        id: "reader",
        name: "Articles",
        brings: "What you have saved in Reader, to be read here, with what you have marked in it.",
      },
    ],
    follows: "account",
    guide: {
      brings: "What you have highlighted in books and articles, with your notes, or the articles themselves",
      steps: [
        "On Readwise’s website, open Export.",
        "Beside CSV, choose Export, and download the file.",
        "Choose the file here.",
      ],
    },
    manifest: {
      version: "2.0.0",
      capabilities: ["highlights", "articles", "remote-api", "source-archive"],
      metadataDomainType: "highlight",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <3.0.0"],
      archivePolicy: "full",
    },
  },
};
