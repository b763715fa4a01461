/*
 * Fits Claude Code into the shared importer for local AI tools. The base class is handed a profile
 * and four functions, one that creates the reader of a log and three that handle artifacts, so
 * what is particular to this format stays in those functions. Beyond that, the class only reports
 * figures about a run.
 */
import { LocalAiPlugin } from "../local-ai/local-ai-plugin.ts";
import { CLAUDE_CODE_LOCAL_PROFILE } from "../local-ai/local-ai-profile.ts";
import {
  extractClaudeCodeArtifactRootProperties,
  projectClaudeCodeArtifactContent,
  resolveClaudeCodeArtifactName,
} from "./claude-code-artifacts.ts";
import { createClaudeCodeJsonlConversationAccumulator } from "./claude-code-conversation-accumulator.ts";

/** Imports the sessions, instructions and settings that Claude Code keeps on this machine. */
export class ClaudeCodeLocalPluginV2 extends LocalAiPlugin {
  readonly id = "claude-code-local";
  readonly name = "Claude Code Local";
  protected readonly profile = CLAUDE_CODE_LOCAL_PROFILE;

  protected readonly format = {
    createAccumulator: createClaudeCodeJsonlConversationAccumulator,
    projectArtifactContent: projectClaudeCodeArtifactContent,
    resolveArtifactName: resolveClaudeCodeArtifactName,
    extractArtifactRootProperties: extractClaudeCodeArtifactRootProperties,
  };

  protected override describeRun() {
    // Without loaded data, or where a figure is missing from it, zero is reported.
    const { streamedConversationFiles = 0, streamedConversationBytes = 0 } = this.loadedData ?? {};
    return { streamedConversationFiles, streamedConversationBytes };
  }
}
