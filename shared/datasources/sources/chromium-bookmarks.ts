import type { ImportableDatasource } from "../datasource-descriptor.ts";

export const CHROMIUM_BOOKMARKS: ImportableDatasource = {
  id: "chromium-bookmarks",
  name: "Browser bookmarks",
  icon: "bookmark",
  entry: ["bookmark", "bookmarks"],
  aliases: [],
  keptSettings: ["browserId", "browserLabel", "channel", "userDataPath", "profileLabel"],
  textFormat: "plain",
  importer: {
    name: "Chromium Bookmarks",
    supportedTypes: [],
    supportsDirectory: true,
    follows: "place",
    guide: {
      brings: "Your bookmarks in their folders, with the days on which you saved them",
      steps: [
        "Chrome, Edge, Brave, Vivaldi, Opera and Chromium keep them on this computer, in a folder for each profile.",
        "To find it, open chrome://version in the browser. Choose the folder that is named there as “Profile Path”.",
        "The browser may stay open. Import it again whenever you like: only what has changed is taken over.",
      ],
      mainFile: {
        name: "file “Bookmarks”",
        pattern: /^(Account)?Bookmarks$/,
        isInUse: true,
        holds: "Bookmarks",
        neighbours: /^(Preferences|Secure Preferences|Bookmarks\.bak)$/,
      },
    },
    manifest: {
      version: "1.0.0",
      capabilities: ["bookmarks", "source-archive"],
      metadataDomainType: "bookmark",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <2.0.0"],
      archivePolicy: "full",
    },
  },
};
