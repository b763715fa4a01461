import type { KnownDatasource } from "../datasource-descriptor.ts";

export const VCF_CONTACTS: KnownDatasource = {
  id: "vcf-contacts",
  name: "Contact cards",
  icon: "contact",
  entry: ["contact", "contacts"],
  aliases: ["vcf", "vcard"],
};
