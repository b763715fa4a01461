import type { KnownDatasource } from "../datasource-descriptor.ts";

export const FILESYSTEM: KnownDatasource = {
  id: "filesystem",
  name: "Files and folders",
  icon: "folder-tree",
  entry: ["file", "files"],
  aliases: [],
};
