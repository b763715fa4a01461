import type { KnownDatasource } from "../datasource-descriptor.ts";

export const X_TWITTER: KnownDatasource = {
  id: "x-twitter",
  name: "X",
  icon: "hash",
  entry: ["post", "posts"],
  aliases: ["twitter"],
};
