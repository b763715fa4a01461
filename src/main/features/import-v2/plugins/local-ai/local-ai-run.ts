import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { LocalAiRootProperties } from "./blocks/artifact-properties.ts";
import type { ConversationAccumulator } from "./conversation-accumulator.ts";
import type { LocalAiProfile } from "./local-ai-profile.ts";
import type { LocalAiArtifactClassification } from "./policy/classify-artifact.ts";
import type { LocalAiSkipDiagnosticsAccumulator } from "./policy/skip-diagnostics.ts";
import type { SensitiveCallback } from "./policy/summarize-allowlisted-fields.ts";
import type { LocalAiWarningAccumulator } from "./policy/warning-accumulator.ts";
import { isGone, readFsErrorCode } from "./reading/live-source-errors.ts";

export const LOCAL_AI_FILE_READ_SKIPPED_WARNING = "LOCAL_AI_FILE_READ_SKIPPED";

/** What only one assistant's importer knows: how its files are written. */
export interface LocalAiFormat {
  /** Where the names of conversations are, if not in their logs. */
  readonly nameIndex?: {
    /** Below the assistant's home. */
    readonly path: string;
    /** Answers them by the ids of the conversations. */
    read(fsApi: PluginContext["fsApi"], path: string): Promise<ReadonlyMap<string, string>>;
  };
  createAccumulator(relativePath: string, modifiedAt: Date | null): ConversationAccumulator;
  /** What is stored of a file that is no markdown. */
  projectArtifactContent(
    classification: LocalAiArtifactClassification,
    text: string,
    onSensitive: SensitiveCallback,
  ): string;
  resolveArtifactName(
    classification: LocalAiArtifactClassification,
    relativePath: string,
    text: string,
  ): string | undefined;
  extractArtifactRootProperties(
    classification: LocalAiArtifactClassification,
    relativePath: string,
    primaryText: string,
  ): LocalAiRootProperties;
}

export interface LocalAiRunCounters {
  conversationCount: number;
  artifactCount: number;
  readonly diagnostics: LocalAiSkipDiagnosticsAccumulator;
  malformedJsonlLines: number;
  truncatedArtifactFiles: number;
  /** Logs that were read to their end, and their size. */
  streamedConversationFiles: number;
  streamedConversationBytes: number;
}

/** What the parts of one import share. */
export interface LocalAiRun {
  readonly profile: LocalAiProfile;
  /** That of the importer, in messages. */
  readonly name: string;
  readonly format: LocalAiFormat;
  readonly context: PluginContext;
  readonly counters: LocalAiRunCounters;
  readonly warnings: LocalAiWarningAccumulator;
  /** How people call conversations in the assistant itself, by the ids of these. */
  readonly names: ReadonlyMap<string, string>;
}

export type AppendBlocks = (blocks: readonly PluginBlockOutput[]) => Promise<void>;

export function pushLiveFileSkippedWarning(
  { name, context, warnings }: LocalAiRun,
  path: string,
  error: unknown,
): void {
  context.pushWarning({
    code: LOCAL_AI_FILE_READ_SKIPPED_WARNING,
    message: `Skipped ${name} file that changed during live import: ${path}`,
    details: { path, errorCode: readFsErrorCode(error) },
    ...(!isGone(error) && { leftOut: { files: 1 } }),
  });
  warnings.recordPath("permission-read-failure", path);
}
