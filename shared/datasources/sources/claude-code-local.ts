import type { ImportableDatasource } from "../datasource-descriptor.ts";

export const CLAUDE_CODE_LOCAL: ImportableDatasource = {
  id: "claude-code-local",
  name: "Claude Code",
  icon: "code-xml",
  entry: ["conversation", "conversations"],
  aliases: ["claude-code"],
  textFormat: "markdown",
  importer: {
    supportedTypes: [],
    supportsDirectory: true,
    follows: "place",
    guide: {
      brings: "All sessions with what its tools did, and your instructions, agents, commands and skills",
      steps: [
        "Claude Code keeps them on this computer, in the folder .claude of your home folder. Choose that folder here.",
        "Keys and passwords are left out. Import it again whenever you like: only what is new is read.",
      ],
      mainFile: {
        name: "folder “projects”",
        pattern: /^projects$/,
        folderOf: /\.jsonl$/i,
        isInUse: true,
        holds: "Sessions",
        neighbours: /^(settings\.json|\.credentials\.json|history\.jsonl|shell-snapshots|CLAUDE\.md)$/,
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
