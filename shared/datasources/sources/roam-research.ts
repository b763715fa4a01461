import type { KnownDatasource } from "../datasource-descriptor.ts";

export const ROAM_RESEARCH: KnownDatasource = {
  id: "roam-research",
  name: "Roam Research",
  icon: "network",
  entry: ["page", "pages"],
  aliases: ["roam"],
};
