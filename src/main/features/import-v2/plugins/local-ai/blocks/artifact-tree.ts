import { posix } from "node:path";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { fenceCode } from "../../../shared/markdown/fence-code.ts";
import { renameFootnotes } from "../../../shared/markdown/used-definitions.ts";
import { DatasourceSubtypes } from "../../../shared/vocabulary/datasource-subtypes.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { mapBlockTypeToShape } from "../../../shared/vocabulary/map-block-type-to-shape.ts";
import {
  computeChildPropertyFlags,
  markdownPropertyFlags,
} from "../../../shared/vocabulary/markdown-property-flags.ts";
import { DocumentShapes, StructuralShapes } from "../../../shared/vocabulary/shapes.ts";
import { blockifyTurnText } from "../../ai-conversations/blockify-turn-text.ts";
import { getLocalAiFamilySchema } from "../local-ai-families.ts";
import type { LocalAiProfile } from "../local-ai-profile.ts";
import { parseFrontmatter } from "../reading/parse-frontmatter.ts";
import {
  isDirectFileArtifact,
  isMarkdownPath,
  type LocalAiArtifactGroup,
  type LocalAiArtifactMember,
} from "./artifact-groups.ts";
import { firstNonEmptyString, type LocalAiRootProperties } from "./artifact-properties.ts";
import { LOCAL_AI_ARTIFACT_SCHEMA_VERSION } from "./container-blocks.ts";
import {
  buildLocalAiArtifactRootSourceUid,
  buildLocalAiChildSourceUid,
  buildLocalAiSourceUid,
  buildLocalAiTypeContainerSourceUid,
} from "./source-uids.ts";
import { joinBeyond } from "./turn-blocks.ts";

export interface LocalAiArtifactDiagnostic {
  readonly code: "MARKDOWN_CHILD_CAP_REACHED";
  readonly relativePath: string;
  readonly message: string;
}

export interface ArtifactText {
  readonly text: string;
  readonly truncated: boolean;
}

type Member<File> = LocalAiArtifactMember<File>;

export interface ArtifactTreeArguments<File> {
  readonly profile: LocalAiProfile;
  readonly artifact: LocalAiArtifactGroup<File>;
  readonly rootSequence: number;
  readonly timestamp: Date;
  readonly readFile: (member: Member<File>) => Promise<ArtifactText>;
  readonly resolveMemberTimestamp?: (member: Member<File>) => Date | null;
  /** Whether a member may be left out because of it. */
  readonly isExpectedReadError?: (error: unknown) => boolean;
  readonly onMemberReadSkipped?: (member: Member<File>, error: unknown) => void;
  /** What is stored of a file that is no markdown. */
  readonly projectFileContent?: (member: Member<File>, text: string) => string;
  readonly resolveConfigName?: (member: Member<File>, text: string) => string | undefined;
  readonly sourceFileId?: string;
  readonly resolveRootProperties?: (primaryText: string) => LocalAiRootProperties;
}

interface FileExtras {
  readonly entityProperties?: LocalAiRootProperties;
  readonly sourceFileId?: string | undefined;
}

export const MAX_ARTIFACT_MARKDOWN_CHILD_BLOCKS = 10_000;

/** The blocks of something that a person wrote for an assistant: one for the whole, one for each file, and its text. */
export async function buildLocalAiArtifactTree<File>(
  options: ArtifactTreeArguments<File>,
): Promise<{ blocks: PluginBlockOutput[]; diagnostics: LocalAiArtifactDiagnostic[] }> {
  const { profile, artifact, rootSequence, sourceFileId } = options;
  const texts = await readMembers(options);
  const primaryText = texts.get(artifact.primaryFile)!.text;
  const entityProperties = options.resolveRootProperties?.(primaryText) ?? {};
  const diagnostics: LocalAiArtifactDiagnostic[] = [];
  const buildFile = (member: Member<File>, parentUid: string, sequence: number, extras?: FileExtras) =>
    buildFileSubTree(options, member, texts.get(member)!, parentUid, sequence, diagnostics, extras);

  if (isDirectFileArtifact(artifact)) {
    const parentUid = buildLocalAiTypeContainerSourceUid(profile.pluginId, artifact.family);
    const extras = { entityProperties, sourceFileId };
    return { blocks: await buildFile(artifact.primaryFile, parentUid, rootSequence, extras), diagnostics };
  }
  const root = buildArtifactRoot(options, resolveArtifactName(options, texts), entityProperties);
  const blocks = [root];
  for (const [index, member] of [...texts.keys()].entries()) {
    blocks.push(...(await buildFile(member, root.source_uid, index)));
  }
  return { blocks, diagnostics };
}

/** A file under its name with the blocks of its text, or the summary of one that holds settings. */
export async function buildFileSubTree<File>(
  options: ArtifactTreeArguments<File>,
  member: Member<File>,
  { text }: ArtifactText,
  parentUid: string,
  sequence: number,
  diagnostics: LocalAiArtifactDiagnostic[],
  { entityProperties, sourceFileId }: FileExtras = {},
): Promise<PluginBlockOutput[]> {
  const { profile, artifact, timestamp, resolveMemberTimestamp, projectFileContent } = options;
  const { pluginId } = profile;
  const { family, artifactKind } = artifact;
  const { relativePath, artifactRelativePath } = member;
  const isMarkdown = isMarkdownPath(relativePath);
  const isSummary = artifactKind === "config-summary" || artifactKind === "account-summary";
  const content = isMarkdown ? text : (projectFileContent?.(member, text) ?? text);
  const date = resolveMemberTimestamp?.(member) ?? timestamp;
  const block: PluginBlockOutput = {
    source_uid: buildLocalAiSourceUid(pluginId, family, relativePath),
    // The window shows it above the text, and in lists.
    content: isSummary ? content : artifactRelativePath,
    ctime: date,
    mtime: date,
    structure_type: "sequence",
    is_boundary: true,
    is_entry: true,
    container: parentUid,
    sequence,
    metadata: {
      entity: {
        type: EntityType.Document,
        subtype: isMarkdown ? DatasourceSubtypes.Markdown.file : "text",
        properties: {
          title: artifactRelativePath,
          path: relativePath,
          artifact_kind: artifactKind,
          ...entityProperties,
        },
      },
      shape: DocumentShapes.container.file(),
      propertyFlags: markdownPropertyFlags(content),
      original: { relativePath, artifactRelativePath, artifactKind, ...(sourceFileId && { sourceFileId }) },
      processed_data: {
        datasource: pluginId,
        blockType: "artifact_file",
        family,
        artifactKind,
        schemaVersion: LOCAL_AI_ARTIFACT_SCHEMA_VERSION,
        contentType: "raw",
      },
    },
  };
  if (isSummary || content.trim() === "") return [block];
  const markdown = isMarkdown ? content : fenceCode(content, posix.extname(relativePath).slice(1));
  return [
    block,
    ...(await blockifyArtifactMarkdown(options, member, markdown, block.source_uid, date, diagnostics)),
  ];
}

export async function blockifyArtifactMarkdown<File>(
  { profile: { pluginId }, artifact: { artifactKind } }: ArtifactTreeArguments<File>,
  { relativePath, artifactRelativePath }: Member<File>,
  text: string,
  fileUid: string,
  date: Date,
  diagnostics: LocalAiArtifactDiagnostic[],
): Promise<PluginBlockOutput[]> {
  const blocks = await blockifyTurnText({
    text: text.trim(),
    datasource: pluginId,
    role: "assistant",
    container: fileUid,
    firstSequence: 0,
    noteId: fileUid,
    noteTitle: artifactRelativePath,
    notePath: `${pluginId}/${relativePath}`,
    ctime: date,
    mtime: date,
  });
  const kept = joinBeyond(blocks, MAX_ARTIFACT_MARKDOWN_CHILD_BLOCKS);
  if (kept.length < blocks.length) {
    const message = `Truncated markdown children for ${relativePath} at ${MAX_ARTIFACT_MARKDOWN_CHILD_BLOCKS}`;
    diagnostics.push({ code: "MARKDOWN_CHILD_CAP_REACHED", relativePath, message });
  }
  const nameOf = (index: number) => buildLocalAiChildSourceUid(fileUid, "md", index);
  const names = new Map(kept.map(({ source_uid }, index) => [source_uid, nameOf(index)]));
  return kept.map((block, index) => {
    const blockType = block.metadata?.blockType ?? "paragraph";
    return {
      ...block,
      source_uid: nameOf(index),
      is_entry: false,
      metadata: {
        ...block.metadata,
        ...renameFootnotes(block.metadata, names),
        entity: {
          ...mapMarkdownBlockTypeToEntity(blockType),
          variant: blockType,
          properties: { artifact_kind: artifactKind, markdown_block_type: blockType },
        },
        shape: mapBlockTypeToShape(blockType),
        propertyFlags: computeChildPropertyFlags(block.content, blockType),
        original: { relativePath, artifactRelativePath, blockType },
        processed_data: {
          datasource: pluginId,
          blockType: "artifact_markdown",
          markdownBlockType: blockType,
        },
      },
    };
  });
}

/** What the artifact calls itself, else how its folder or file is called. */
export function resolveArtifactName<File>(
  { artifact, resolveConfigName }: Pick<ArtifactTreeArguments<File>, "artifact" | "resolveConfigName">,
  texts: ReadonlyMap<Member<File>, ArtifactText>,
): string {
  const { primaryFile } = artifact;
  const text = texts.get(primaryFile)?.text ?? "";
  const name = isMarkdownPath(primaryFile.relativePath)
    ? nameOfMarkdown(text)
    : firstNonEmptyString(resolveConfigName?.(primaryFile, text));
  return name ?? directoryOrFileName(artifact);
}

/** The first file must be readable. Others may have gone since they were found. */
async function readMembers<File>(
  options: ArtifactTreeArguments<File>,
): Promise<ReadonlyMap<Member<File>, ArtifactText>> {
  const { artifact, readFile, isExpectedReadError, onMemberReadSkipped } = options;
  const texts = new Map<Member<File>, ArtifactText>();
  for (const member of artifact.memberFiles) {
    try {
      texts.set(member, await readFile(member));
    } catch (error) {
      if (member === artifact.primaryFile || !isExpectedReadError?.(error)) throw error;
      onMemberReadSkipped?.(member, error);
    }
  }
  return texts;
}

function buildArtifactRoot<File>(
  { profile: { pluginId }, artifact, rootSequence, timestamp, sourceFileId }: ArtifactTreeArguments<File>,
  name: string,
  rootProperties: LocalAiRootProperties,
): PluginBlockOutput {
  const { artifactDir, artifactKind, family } = artifact;
  return {
    source_uid: buildLocalAiArtifactRootSourceUid(pluginId, family, artifactDir),
    content: name,
    ctime: timestamp,
    mtime: timestamp,
    structure_type: "set",
    is_boundary: true,
    is_entry: false,
    container: buildLocalAiTypeContainerSourceUid(pluginId, family),
    sequence: rootSequence,
    metadata: {
      entity: {
        ...getLocalAiFamilySchema(family).artifactRootEntity,
        properties: { title: name, artifact_kind: artifactKind, path: artifactDir, ...rootProperties },
      },
      shape: StructuralShapes.container.folder(),
      propertyFlags: markdownPropertyFlags(""),
      original: { artifactDir, artifactKind, ...(sourceFileId && { sourceFileId }) },
      processed_data: {
        datasource: pluginId,
        blockType: "artifact_root",
        family,
        artifactKind,
        schemaVersion: LOCAL_AI_ARTIFACT_SCHEMA_VERSION,
      },
    },
  };
}

function nameOfMarkdown(text: string): string | undefined {
  const { frontmatter, markdown } = parseFrontmatter(text);
  const [, heading] = /^#[^\S\n]+(\S.*)$/m.exec(markdown) ?? [];
  return firstNonEmptyString(frontmatter?.display_name, frontmatter?.name, heading);
}

function directoryOrFileName<File>({ artifactDir, primaryFile }: LocalAiArtifactGroup<File>): string {
  return posix.basename(artifactDir) || posix.basename(primaryFile.relativePath);
}

function mapMarkdownBlockTypeToEntity(blockType: string): {
  readonly type: EntityType;
  readonly subtype: string;
} {
  return { type: EntityType.DocumentBlock, subtype: blockType === "listItem" ? "list-item" : blockType };
}
