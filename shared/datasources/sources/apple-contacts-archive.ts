import type { KnownDatasource } from "../datasource-descriptor.ts";

export const APPLE_CONTACTS_ARCHIVE: KnownDatasource = {
  id: "apple-contacts-archive",
  name: "Apple Contacts",
  icon: "contact",
  entry: ["contact", "contacts"],
  aliases: ["abbu", "apple-contacts"],
};
