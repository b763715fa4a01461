/*
 * Describes a Telegram export as an importable source that is chosen as a folder and known by the
 * main file in it.
 */
import type { ImportableDatasource } from "../datasource-descriptor.ts";

/**
 * The pattern of the main file is anchored at both ends and its dot is escaped: "result.json"
 * matches, "result.json.bak" and "old-result.json" don't. The name in the guide's last step and in
 * mainFile has to change along with it.
 */
export const TELEGRAM: ImportableDatasource = {
  id: "telegram",
  name: "Telegram",
  icon: "send",
  entry: ["chat", "chats"],
  aliases: [],
  textFormat: "plain",
  importer: {
    supportedTypes: ["json"],
    supportsDirectory: true,
    guide: {
      brings: "Your chats, groups and channels with their pictures and files, and your contacts",
      steps: [
        "In Telegram Desktop, open Settings, then Advanced, and choose Export Telegram data. For a single chat, open its menu and choose Export chat history.",
        "Tick what you want to keep, and choose “Machine-readable JSON” as the format.",
        "When the export is complete, choose the folder that has “result.json” in it.",
      ],
      mainFile: { name: "result.json", pattern: /^result\.json$/, holds: "Chats and contacts" },
    },
    manifest: {
      version: "5.0.0",
      capabilities: ["conversations", "contacts", "resources", "source-archive"],
      metadataDomainType: "conversation",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0"],
      archivePolicy: "full",
    },
  },
};
