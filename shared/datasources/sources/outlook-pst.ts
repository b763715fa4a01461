import type { KnownDatasource } from "../datasource-descriptor.ts";

export const OUTLOOK_PST: KnownDatasource = {
  id: "outlook-pst",
  name: "Outlook",
  icon: "mail",
  entry: ["message", "messages"],
  aliases: ["pst", "outlook"],
};
