/*
 * Turns the nodes of Claude's answers into block annotations. Each class names the node type it
 * accepts and picks its attributes from the node, some falling back to the data field where the
 * node's own field is absent. Container nodes are accepted too but give no annotation of their
 * own. All the transformers call their nodes custom, and the list at the end fixes the order in
 * which they are registered and so asked.
 */
import { ANNOTATION_TYPES } from "../../annotation-types.ts";
import { blockAnnotation } from "../../define-annotation.ts";
import type { SyntaxNode } from "../../syntax-node.ts";
import type { TransformableAnnotation } from "../../transformable-annotation.ts";

/** Nodes of answers that come in parts have fields of their own; those of markdown keep them in `data`. */
interface ClaudeNode extends SyntaxNode {
  readonly value?: string;
  readonly startTimestamp?: string;
  readonly stopTimestamp?: string;
  readonly name?: string;
  readonly toolUseId?: string;
  readonly input?: unknown;
  readonly isError?: boolean;
  readonly artifactId?: string;
  readonly artifactType?: string;
  readonly language?: string;
  readonly title?: string;
  readonly command?: string;
  readonly fileUuid?: string;
  readonly mediaType?: string;
  readonly url?: string;
  readonly isCitable?: boolean;
  readonly rows?: readonly unknown[];
  readonly headers?: unknown;
  readonly id?: string;
  readonly lines?: number;
  readonly data?: {
    readonly identifier?: string;
    readonly artifactType?: string;
    readonly language?: string;
    readonly title?: string;
    readonly toolName?: string;
    readonly parameters?: unknown;
  };
}

/** No other source has such blocks. */
function claudeBlock(definition: Parameters<typeof blockAnnotation<ClaudeNode>>[0]) {
  // Subclasses inherit the static override, so every block built here counts as custom whatever
  // its definition says.
  return class extends blockAnnotation(definition) {
    static override isCustomNode(): boolean {
      return true;
    }
  };
}

export class ClaudeAstThinking_Block extends claudeBlock({
  type: ANNOTATION_TYPES.THINKING_BLOCK,
  accepts: "claudeThinking",
  // The length is counted in UTF-16 units, so an emoji that takes a surrogate pair counts as two.
  // Without a value, fullContent is undefined and the length is 0.
  attributes: ({ value, startTimestamp, stopTimestamp }: ClaudeNode) => ({
    fullContent: value,
    contentLength: value?.length ?? 0,
    startTimestamp,
    stopTimestamp,
  }),
}) {}

export class ClaudeAstToolUse_Block extends claudeBlock({
  type: "tool_use",
  accepts: "claudeToolUse",
  attributes: ({ name, toolUseId, input, data }: ClaudeNode) => {
    // The node's own input wins over the parameters in data, even when it is an empty object,
    // which becomes the text "{}". Empty text, 0 and false are dropped by the check below and
    // leave inputJson undefined.
    const given = input ?? data?.parameters;
    return {
      toolName: name ?? data?.toolName,
      toolUseId,
      inputJson: given ? JSON.stringify(given) : undefined,
    };
  },
}) {}

export class ClaudeAstToolResult_Block extends claudeBlock({
  type: "tool_result",
  accepts: "claudeToolResult",
  attributes: ({ name, toolUseId, isError }: ClaudeNode) => ({ toolName: name, toolUseId, isError }),
}) {}

export class ClaudeAstArtifact_Block extends claudeBlock({
  type: ANNOTATION_TYPES.ARTIFACT,
  accepts: "claudeArtifact",
  // The node's own fields come first; data fills in only for null or undefined, so an empty title
  // stays empty. The fallback for artifactId has another name, identifier.
  attributes: ({ artifactId, artifactType, language, title, command, data }: ClaudeNode) => ({
    artifactId: artifactId ?? data?.identifier,
    artifactType: artifactType ?? data?.artifactType,
    language: language ?? data?.language,
    title: title ?? data?.title,
    command,
  }),
}) {}

export class ClaudeAstCodeBlock_Block extends claudeBlock({
  type: ANNOTATION_TYPES.FENCE,
  accepts: "claudeCodeBlock",
  attributes: ({ language }: ClaudeNode) => ({ language }),
}) {}

export class ClaudeAstImage_Block extends claudeBlock({
  type: ANNOTATION_TYPES.MEDIA,
  accepts: "claudeImage",
  attributes: ({ fileUuid, mediaType }: ClaudeNode) => ({ fileUuid, mediaType }),
}) {}

export class ClaudeAstKnowledge_Block extends claudeBlock({
  type: ANNOTATION_TYPES.CITATION_MARKER,
  accepts: "claudeKnowledge",
  attributes: ({ title, url, isCitable }: ClaudeNode) => ({ title, url, isCitable }),
}) {}

export class ClaudeAstTable_Block extends claudeBlock({
  type: ANNOTATION_TYPES.TABLE,
  accepts: "claudeTable",
  // Three rows give a rowCount of 3, and absent rows give 0. Only undefined headers mean that
  // there are none: an empty list still counts as headers.
  attributes: ({ rows, headers }: ClaudeNode) => ({
    rowCount: rows?.length ?? 0,
    hasHeaders: headers !== undefined,
  }),
}) {}

/** Of nodes that are no more than what lies in them. */
function container(type: string): TransformableAnnotation {
  // Having no extractForUI, a container counts as custom and yet the registry gives null when a
  // view asks it for details.
  return {
    type,
    vendorPrefix: "kestrune",
    canTransform: (node) => node.type === type,
    fromASTNode: () => null,
    isCustomNode: () => true,
    isContainer: () => true,
  };
}

/**
 * Made once and kept, because the registry tells duplicates by identity and would take a second
 * object for the same type as a new transformer.
 */
export const ClaudeAstMarkdownContainer = container("claudeMarkdownContent");
export const ClaudeAstRichContainer = container("claudeRichContent");
export const ClaudeAstRootContainer = container("claudeRoot");

export class ClaudeThinking_Block extends claudeBlock({
  type: ANNOTATION_TYPES.THINKING_BLOCK,
  accepts: "claudeThinking",
  attributes: ({ value = "" }: ClaudeNode) => ({ fullContent: value, contentLength: value.length }),
}) {
  override get rank(): number {
    return super.rank * 1.5;
  }
}

export class ClaudeArtifact_Block extends claudeBlock({
  type: ANNOTATION_TYPES.ARTIFACT,
  accepts: "claudeArtifact",
  attributes: ({ id, artifactType, language, title, lines }: ClaudeNode) => ({
    id,
    type: artifactType,
    language,
    title,
    lines,
  }),
}) {
  override get rank(): number {
    return super.rank * 1.5;
  }
}

/** In this order: the first one that accepts a node transforms it. */
export const CLAUDE_TRANSFORMERS: readonly TransformableAnnotation[] = [
  ClaudeAstThinking_Block,
  ClaudeAstToolUse_Block,
  ClaudeAstToolResult_Block,
  ClaudeAstArtifact_Block,
  ClaudeAstCodeBlock_Block,
  ClaudeAstImage_Block,
  ClaudeAstKnowledge_Block,
  ClaudeAstTable_Block,
  ClaudeAstMarkdownContainer,
  ClaudeAstRichContainer,
  ClaudeAstRootContainer,
  ClaudeThinking_Block,
  ClaudeArtifact_Block,
];
