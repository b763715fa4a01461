/*
 * Tells SourceReport where an AI application's import keeps its counts: `total` and the flaws are
 * paths into what the importer counted, `arrived` one into the report's `contentProfile`.
 */
import { SourceReport } from "./source-report.tsx";

/** What an AI application keeps on this computer: conversations, instructions, skills. */
export default function LocalAiEvalWidgets() {
  // No `growth` is given, so there is no chart over time.
  return (
    <SourceReport
      total="conversations"
      arrived="blocksByEntityType.Conversation"
      flaws={[
        ["malformedJsonlLines", "line of a conversation is damaged", "lines of conversations are damaged"],
        ["truncatedArtifactFiles", "file was too long and is cut", "files were too long and are cut"],
        [
          "unknown",
          "file is of an unknown kind and was left out",
          "files are of an unknown kind and were left out",
        ],
      ]}
      facts={[
        ["Instructions, skills and commands", "artifacts"],
        ["Files read", "recognized"],
        ["Left out, such as logs and keys", "skipped"],
      ]}
    />
  );
}
