/*
 * Describes contact cards as an importable source, with one guide for the several programs that
 * can export them.
 */
import type { ImportableDatasource } from "../datasource-descriptor.ts";

/**
 * supportsDirectory is the string "both" here, where other sources have true or false, so a
 * comparison with true would miss it. The name "Contact cards" and the importer's "VCF Contacts"
 * are separate labels, and changing one leaves the other as it is.
 */
export const VCF_CONTACTS: ImportableDatasource = {
  id: "vcf-contacts",
  name: "Contact cards",
  icon: "contact",
  entry: ["contact", "contacts"],
  aliases: ["vcf", "vcard"],
  textFormat: "plain",
  importer: {
    name: "VCF Contacts",
    supportedTypes: ["vcf"],
    supportsDirectory: "both",
    supportsMultipleFiles: true,
    isInParts: true,
    guide: {
      brings: "Your contacts with their numbers, addresses, notes and pictures",
      steps: [
        "Google Contacts: choose Export, then vCard. iCloud: select all contacts, and choose Export vCard.",
        "On an Android phone, the app Contacts exports them under Settings or “Fix & manage”. Outlook and most other programs can save contacts as vCard, too.",
        "Choose what you get, as it is: a file, several of them, a folder or an archive.",
      ],
    },
    manifest: {
      version: "2.0.0",
      capabilities: ["contacts", "resources", "source-archive"],
      metadataDomainType: "contact",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <2.0.0"],
      archivePolicy: "full",
    },
  },
};
