/*
 * Turns the content of a block into text with annotations, along one of two paths. A Claude
 * message whose metadata hold its original parts is built directly from them. Everything else
 * becomes a syntax tree, gets the media known from the metadata alone, is walked into text and
 * annotations, and has the details of its media filled in before it is serialized. A plain variant
 * makes one paragraph of the text and needs neither data source nor metadata.
 */
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import type { OffsetContent } from "../framework/offset-content.ts";
import { appendMetadataMediaAnnotations } from "./append-metadata-media-annotations.ts";
import { ASTWalker } from "./ast-walker.ts";
import { augmentTreeWithMetadataMedia } from "./augment-tree-with-metadata-media.ts";
import { buildPlainTextDomainAst } from "./build-plain-text-domain-ast.ts";
import { buildToolTextTree, isToolText } from "./build-tool-text-tree.ts";
import { buildTypedTextTree, isTypedText } from "./build-typed-text-tree.ts";
import { ClaudeContentArrayParser } from "./claude-content-array-parser.ts";
import { ContentParser } from "./content-parser.ts";
import { prepareBlockText } from "./prepare-block-text.ts";
import { resolveMediaAnnotations } from "./resolve-media-annotations.ts";
import { ClaudeSource, MarkdownSource, sourceClassOf } from "./source-documents.ts";
import type { SyntaxNode } from "./syntax-node.ts";
import { validateAstEntities } from "./validate-ast-entities.ts";

/** The annotated text of a block, as its data source wants it read. */
export function kestruneBlockParser(
  content: string,
  datasource: string,
  metadata?: PlainRecord,
): OffsetContent {
  // The original parts replace the content entirely. An empty list counts as none, so such a
  // message is parsed from its content like others.
  const parts = datasource === "claude" ? partsOfMessage(metadata) : [];
  if (parts.length > 0) return parseMessageParts(parts, metadata);
  // Markers in a text message stand for its attachments.
  const text = datasource === "imessage" ? content : prepareBlockText(formattedMailText(metadata) ?? content);
  // The first builder that returns a tree wins, and undefined passes the text on to the next.
  // ContentParser comes last as the general case, so a new special case has to stand before it.
  const ast =
    (isToolText(metadata) ? buildToolTextTree(text) : undefined) ??
    (isTypedText(metadata) ? buildTypedTextTree(text) : undefined) ??
    parseCallout(datasource, metadata) ??
    ContentParser.parseByDatasource(text, datasource, metadata).parsing.ast;
  // Has to run before the media are added: it looks for entities that the text should have shown,
  // and added nodes would blur that.
  if (process.env.NODE_ENV !== "production") validateAstEntities(ast, metadata);
  const tree = augmentTreeWithMetadataMedia(ast, metadata);
  const walked = new ASTWalker({ content: text, metadata }).walk(tree);
  // Comes after the walk so that media from the text and from the metadata are both looked up in
  // the stored entities.
  const annotations = resolveMediaAnnotations(walked.annotations, metadata);
  const SourceDocument = sourceClassOf(datasource);
  return new SourceDocument({ content: walked.content, annotations }).serialize();
}

/** The content of a mail has no links, and nothing crossed out in it. */
function formattedMailText({ processed_data, rawContent }: PlainRecord = {}): string | undefined {
  const isMail = isRecord(processed_data) && processed_data.blockType === "email-body";
  return isMail && typeof rawContent === "string" ? rawContent : undefined;
}

/** The content of a callout's block has lost its markup. */
function parseCallout(datasource: string, metadata: PlainRecord | undefined): SyntaxNode | undefined {
  const { blockType, rawContent } = metadata ?? {};
  if (blockType !== "callout" || typeof rawContent !== "string") return undefined;
  // Prepared separately, because the text prepared by the caller comes from the content and not
  // from rawContent.
  const { ast } = ContentParser.parseByDatasource(prepareBlockText(rawContent), datasource, metadata).parsing;
  // If the raw text doesn't begin with a callout, undefined makes the caller parse the content
  // instead.
  return ast.children?.[0]?.type === "obsidianCallout" ? ast : undefined;
}

/** What a message of Claude consists of, where its block holds all of it. */
function partsOfMessage(metadata: PlainRecord | undefined): readonly unknown[] {
  const original = metadata?.original;
  return isRecord(original) && Array.isArray(original.content) ? original.content : [];
}

/**
 * No tree is made here, so media known from the metadata alone can't be placed between nodes and
 * are appended behind the text.
 */
function parseMessageParts(parts: readonly unknown[], metadata: PlainRecord | undefined): OffsetContent {
  const parser = new ClaudeContentArrayParser(parts, { isTyped: isTypedText(metadata) });
  const { content, annotations } = parser.parse();
  return new ClaudeSource(appendMetadataMediaAnnotations(content, annotations, metadata)).serialize();
}

/** The whole text as one paragraph, for a block that can't be parsed. */
export function plainBlockText(content: string): OffsetContent {
  // Goes around ContentParser, so a failure there doesn't repeat when this serves as the fallback.
  const { ast } = buildPlainTextDomainAst(prepareBlockText(content));
  const { content: text, annotations } = new ASTWalker().walk(ast);
  return new MarkdownSource({ content: text, annotations }).serialize();
}
