/*
 * Describes PDF documents as an importable source, as plain data: labels, accepted type, the guide
 * for the user and the manifest.
 */
import type { ImportableDatasource } from "../datasource-descriptor.ts";

/**
 * Without an importer name, "PDF" is the only label here. A guide step warns that scanned pages
 * bring no text, so the wording has to change together with what the importer can read.
 */
export const PDF: ImportableDatasource = {
  id: "pdf",
  name: "PDF",
  icon: "book-open",
  entry: ["document", "documents"],
  aliases: [],
  textFormat: "plain",
  importer: {
    supportedTypes: ["pdf"],
    supportsDirectory: false,
    supportsMultipleFiles: true,
    isInParts: true,
    guide: {
      brings: "Documents with their text, to be searched and read beside the pages themselves",
      steps: [
        "Choose one document or several of them, or drop a folder with all that lies in it.",
        "Scanned pages without text can’t be read yet.",
        "Take the password off a protected document before: it can’t be read otherwise.",
      ],
    },
    manifest: {
      version: "1.0.0",
      capabilities: ["documents", "resources", "source-archive"],
      metadataDomainType: "document",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <2.0.0"],
      archivePolicy: "full",
    },
  },
};
