/*
 * Describes Word documents as an importable source that takes .docx files, one or several, or a
 * folder.
 */
import { BROUGHT_BY_OTHERS } from "../../imports/brought-by-others.ts";
import type { ImportableDatasource } from "../datasource-descriptor.ts";

/**
 * The kept setting is named by the constant from the imports code, not by a literal, so that both
 * sides stay on the same key. It follows a "folder", where sources such as Readwise follow an
 * "account". The older .doc is absent from supportedTypes, which is why a guide step asks for
 * .docx.
 */
export const WORD: ImportableDatasource = {
  id: "word",
  name: "Word",
  icon: "file-type",
  entry: ["document", "documents"],
  aliases: ["docx"],
  keptSettings: [BROUGHT_BY_OTHERS],
  textFormat: "plain",
  importer: {
    name: "Word Document",
    supportedTypes: ["docx"],
    supportsDirectory: "both",
    supportsMultipleFiles: true,
    isInParts: true,
    follows: "folder",
    guide: {
      brings: "Whole documents with their headings, lists, tables, pictures, footnotes and comments",
      steps: [
        "Choose one document, several of them, or a folder with all that lies in it.",
        "Documents in the older .doc format have to be saved as .docx first, in Word or LibreOffice.",
        "Take the password off a protected document before: it can't be read otherwise.",
      ],
    },
    manifest: {
      version: "2.0.0",
      capabilities: ["documents", "resources", "source-archive"],
      metadataDomainType: "document",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <2.0.0"],
      archivePolicy: "full",
    },
  },
};
