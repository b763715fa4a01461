import { LocalAiPlugin } from "../local-ai/local-ai-plugin.ts";
import { CODEX_LOCAL_PROFILE } from "../local-ai/local-ai-profile.ts";
import {
  extractCodexArtifactRootProperties,
  projectCodexArtifactContent,
  resolveCodexArtifactName,
} from "./codex-config.ts";
import { createCodexJsonlConversationAccumulator } from "./codex-conversation-accumulator.ts";
import { readCodexNames } from "./read-codex-names.ts";

/** Imports the sessions, instructions and settings that Codex keeps on this machine. */
export class CodexLocalPluginV2 extends LocalAiPlugin {
  readonly id = "codex-local";
  readonly name = "Codex Local";
  protected readonly profile = CODEX_LOCAL_PROFILE;

  protected readonly format = {
    nameIndex: { path: "session_index.jsonl", read: readCodexNames },
    createAccumulator: createCodexJsonlConversationAccumulator,
    projectArtifactContent: projectCodexArtifactContent,
    resolveArtifactName: resolveCodexArtifactName,
    extractArtifactRootProperties: extractCodexArtifactRootProperties,
  };
}
