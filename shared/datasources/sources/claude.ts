import type { KnownDatasource } from "../datasource-descriptor.ts";

export const CLAUDE: KnownDatasource = {
  id: "claude",
  name: "Claude",
  icon: "message-square-text",
  entry: ["conversation", "conversations"],
  aliases: [],
  textFormat: "claude",
};
