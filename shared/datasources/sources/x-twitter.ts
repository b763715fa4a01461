/*
 * Describes the archive of an X account as an importable source, and tells by name patterns how
 * its main folder is recognized.
 */
import type { ImportableDatasource } from "../datasource-descriptor.ts";

/**
 * In mainFile, pattern matches the folder "data" or a "tweet.js" at the top, and folderOf matches
 * "tweet.js" and "tweets.js". So "tweets.js" by itself fits folderOf but not pattern. The
 * manifest's range covers 1.x to 3.x.
 */
export const X_TWITTER: ImportableDatasource = {
  id: "x-twitter",
  name: "X",
  icon: "hash",
  entry: ["entry", "entries"],
  aliases: ["twitter"],
  textFormat: "plain",
  importer: {
    name: "X/Twitter",
    supportedTypes: ["js"],
    supportsDirectory: true,
    guide: {
      brings: "Your posts with their pictures and videos, and your direct messages",
      steps: [
        "In X, open Settings, then Your account, and choose Download an archive of your data.",
        "A day or more later, X tells you that the archive is ready. Download it.",
        "Choose it here, as it is.",
      ],
      mainFile: {
        name: "folder “data” with your posts",
        // Before about 2020, the posts lay at the top.
        pattern: /^(?:data|tweet\.js)$/,
        folderOf: /^tweets?\.js$/,
        holds: "Posts and messages",
        neighbours: /^Your archive\.html$/,
      },
    },
    manifest: {
      version: "3.0.0",
      capabilities: ["posts", "conversations", "resources", "source-archive"],
      metadataDomainType: "post",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <4.0.0"],
      archivePolicy: "full",
    },
  },
};
