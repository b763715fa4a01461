import type { KnownDatasource } from "../datasource-descriptor.ts";

export const TELEGRAM: KnownDatasource = {
  id: "telegram",
  name: "Telegram",
  icon: "send",
  entry: ["chat", "chats"],
  aliases: [],
};
