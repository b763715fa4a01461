import type { ImportableDatasource } from "../datasource-descriptor.ts";

export const CHATGPT: ImportableDatasource = {
  id: "chatgpt",
  name: "ChatGPT",
  icon: "message-square-text",
  entry: ["conversation", "conversations"],
  aliases: [],
  textFormat: "chatgpt",
  importer: {
    supportedTypes: ["json"],
    supportsDirectory: "both",
    guide: {
      brings: "All conversations with their code, pictures and files",
      steps: [
        "In ChatGPT, open Settings, then Data controls, and choose Export data.",
        "You get a mail with a link. Open it within a day to download your export.",
        "Choose what you have downloaded here, as it is.",
      ],
      mainFile: {
        name: "conversations.json",
        pattern: /^conversations(-\d+)?\.json$/,
        holds: "Conversations",
        neighbours:
          /^(chat\.html|(user|message_feedback|shared_conversations|export_manifest|group_chats|codex)\.json|dalle-generations|file[-_].+)$/,
      },
    },
    manifest: {
      version: "1.0.0",
      capabilities: ["conversations", "resources", "source-archive"],
      metadataDomainType: "conversation",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <3.0.0"],
      archivePolicy: "full",
    },
  },
};
