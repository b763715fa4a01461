import type { ImportableDatasource } from "../datasource-descriptor.ts";

export const CLAUDE: ImportableDatasource = {
  id: "claude",
  name: "Claude",
  icon: "message-square-text",
  entry: ["conversation", "conversations"],
  aliases: [],
  textFormat: "claude",
  importer: {
    supportedTypes: [],
    supportsDirectory: true,
    guide: {
      brings:
        "All conversations with their artifacts and attached texts, and your projects with their documents",
      steps: [
        "On claude.ai, open Settings, then Privacy, and choose Export data.",
        "You get a mail with a link. Open it within a day to download your export.",
        "If you get only a list of links, open them in your browser: your export then comes in several parts.",
        "Choose all that you have downloaded here, as it is.",
      ],
      mainFile: {
        name: "conversations.json",
        pattern: /^conversations\.json$/,
        holds: "Conversations",
        neighbours: /^(users|projects|memories)(\.json)?$/,
      },
    },
    manifest: {
      version: "1.0.0",
      capabilities: ["conversations", "projects", "resources", "source-archive"],
      metadataDomainType: "conversation",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <2.0.0"],
      archivePolicy: "full",
    },
  },
};
