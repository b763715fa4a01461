import type { KnownDatasource } from "../datasource-descriptor.ts";

export const MBOX: KnownDatasource = {
  id: "mbox",
  name: "Mail archive",
  icon: "mail",
  entry: ["message", "messages"],
  aliases: ["mbox-email"],
  // The bodies of its messages are turned into markdown.
  textFormat: "markdown",
};
