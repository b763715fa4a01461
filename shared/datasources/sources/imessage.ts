import type { KnownDatasource } from "../datasource-descriptor.ts";

export const IMESSAGE: KnownDatasource = {
  id: "imessage",
  name: "iMessage",
  icon: "message-circle",
  entry: ["chat", "chats"],
  aliases: [],
  keptSettings: ["enableContactMatching"],
};
