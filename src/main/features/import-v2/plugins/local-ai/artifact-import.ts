import {
  groupLocalAiArtifacts,
  isDirectFileArtifact,
  type LocalAiArtifactGroup,
  type LocalAiArtifactMember,
} from "./blocks/artifact-groups.ts";
import { type ArtifactText, buildLocalAiArtifactTree } from "./blocks/artifact-tree.ts";
import { buildLocalAiArtifactRootSourceUid, buildLocalAiSourceUid } from "./blocks/source-uids.ts";
import type { LocalAiFamily } from "./local-ai-families.ts";
import { type AppendBlocks, type LocalAiRun, pushLiveFileSkippedWarning } from "./local-ai-run.ts";
import { withoutSecrets } from "./policy/secret-texts.ts";
import { isExpectedLiveSourceFsError, isGone } from "./reading/live-source-errors.ts";
import { readBoundedTextFile } from "./reading/read-bounded-text-file.ts";
import { type LocalAiRecognizedFile, readFileTimestampOrNull } from "./recognized-file.ts";
import { withKnownAge } from "./with-known-age.ts";

export const LOCAL_AI_ARTIFACT_TRUNCATED_WARNING = "LOCAL_AI_ARTIFACT_TRUNCATED";

const TRUNCATION_NOTE = "[Truncated during memory-safe import.]";

type Artifact = LocalAiArtifactGroup<LocalAiRecognizedFile>;
type Member = LocalAiArtifactMember<LocalAiRecognizedFile>;

/** Brings what a person wrote for an assistant: instructions, skills, agents and commands, and a summary of settings. */
export class ArtifactImport {
  readonly #run: LocalAiRun;

  constructor(run: LocalAiRun) {
    this.#run = run;
  }

  async transformArtifacts(files: readonly LocalAiRecognizedFile[], append: AppendBlocks): Promise<void> {
    const { context, counters } = this.#run;
    const sequences = new Map<LocalAiFamily, number>();
    for (const artifact of groupLocalAiArtifacts(files, ({ classification }) => classification)) {
      context.cancellationToken.throwIfCancelled();
      const { family, artifactDir } = artifact;
      const rootSequence = sequences.get(family) ?? 0;
      try {
        const { blocks, diagnostics } = await this.#buildTree(artifact, rootSequence);
        counters.diagnostics.append(diagnostics);
        await append(withKnownAge(blocks, context.knownBlocks));
      } catch (error) {
        if (!isExpectedLiveSourceFsError(error)) throw error;
        this.#skip(artifactDir, nameOf(artifact, this.#run), error);
        continue;
      }
      sequences.set(family, rootSequence + 1);
      counters.artifactCount += 1;
    }
  }

  async readArtifactMemberFile({ relativePath, file }: Member): Promise<ArtifactText> {
    const { name, context, counters, warnings } = this.#run;
    const { text, truncated, bytesRead } = await readBoundedTextFile(context, file.absolutePath);
    // Skills bring pictures, fonts and the like. Of these there is only the name to read.
    if (text.includes("\0")) return { text: "", truncated: false };
    if (truncated) {
      counters.truncatedArtifactFiles += 1;
      context.pushWarning({
        code: LOCAL_AI_ARTIFACT_TRUNCATED_WARNING,
        message: `Truncated large ${name} artifact: ${relativePath}`,
        details: { path: relativePath, bytesRead, sizeBytes: file.sizeBytes },
      });
      warnings.recordPath("malformed-file", relativePath);
    }
    // The summary must see the secrets to count them.
    if (file.classification.action === "summarize") return { text, truncated };
    return { text: withoutSecrets(text) + (truncated ? `\n\n${TRUNCATION_NOTE}` : ""), truncated };
  }

  #buildTree(artifact: Artifact, rootSequence: number): ReturnType<typeof buildLocalAiArtifactTree> {
    const { profile, format, warnings } = this.#run;
    const { family, primaryFile } = artifact;
    const { classification, fileId } = primaryFile.file;
    return buildLocalAiArtifactTree({
      profile,
      artifact,
      rootSequence,
      timestamp: readFileTimestampOrNull(primaryFile.file) ?? new Date(0),
      readFile: (member) => this.readArtifactMemberFile(member),
      resolveMemberTimestamp: ({ file }) => readFileTimestampOrNull(file),
      isExpectedReadError: isExpectedLiveSourceFsError,
      onMemberReadSkipped: ({ relativePath }, error) =>
        this.#skip(relativePath, buildLocalAiSourceUid(profile.pluginId, family, relativePath), error),
      projectFileContent: ({ file }, text) =>
        format.projectArtifactContent(file.classification, text, ({ byCategory }) => {
          for (const { category, count } of byCategory) warnings.recordSensitive(category, count);
        }),
      resolveConfigName: ({ file, relativePath }, text) =>
        format.resolveArtifactName(file.classification, relativePath, text),
      ...(fileId && { sourceFileId: fileId }),
      resolveRootProperties: (text) =>
        format.extractArtifactRootProperties(classification, primaryFile.relativePath, text),
    });
  }

  /** What is still there, but can't be read now, keeps the blocks that it has. */
  #skip(path: string, uid: string, error: unknown): void {
    pushLiveFileSkippedWarning(this.#run, path, error);
    if (!isGone(error)) this.#run.context.reportUnread({ uid });
  }
}

function nameOf(artifact: Artifact, { profile: { pluginId } }: LocalAiRun): string {
  const { family, artifactDir, primaryFile } = artifact;
  return isDirectFileArtifact(artifact)
    ? buildLocalAiSourceUid(pluginId, family, primaryFile.relativePath)
    : buildLocalAiArtifactRootSourceUid(pluginId, family, artifactDir);
}
