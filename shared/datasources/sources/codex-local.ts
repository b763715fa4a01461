import type { ImportableDatasource } from "../datasource-descriptor.ts";

export const CODEX_LOCAL: ImportableDatasource = {
  id: "codex-local",
  name: "Codex",
  icon: "square-terminal",
  entry: ["conversation", "conversations"],
  aliases: ["codex"],
  textFormat: "markdown",
  importer: {
    supportedTypes: [],
    supportsDirectory: true,
    follows: "place",
    guide: {
      brings: "All sessions with what its tools did, and your instructions, prompts and skills",
      steps: [
        "Codex keeps them on this computer, in the folder .codex of your home folder. Choose that folder here.",
        "Keys and passwords are left out. Import it again whenever you like: only what is new is read.",
      ],
      mainFile: {
        name: "folder “sessions”",
        pattern: /^sessions$/,
        folderOf: /\.jsonl$/i,
        isInUse: true,
        holds: "Sessions",
        neighbours: /^(config\.toml|auth\.json|history\.jsonl|archived_sessions)$/,
      },
    },
    manifest: {
      version: "1.0.0",
      capabilities: ["conversations", "artifacts", "incremental-sync"],
      metadataDomainType: "conversation",
      metadataSchemaVersion: "1.0.0",
      schemaCompatibility: [">=1.0.0 <2.0.0"],
      archivePolicy: "manifest-only",
    },
  },
};
