import type { PlainRecord } from "../../../libs/parse-record.ts";
import type { OffsetContent } from "../framework/offset-content.ts";
import { ASTWalker } from "./ast-walker.ts";
import { augmentTreeWithMetadataMedia } from "./augment-tree-with-metadata-media.ts";
import { buildPlainTextDomainAst } from "./build-plain-text-domain-ast.ts";
import { buildTypedTextTree, isTypedText } from "./build-typed-text-tree.ts";
import { ContentParser } from "./content-parser.ts";
import { prepareBlockText } from "./prepare-block-text.ts";
import { resolveMediaAnnotations } from "./resolve-media-annotations.ts";
import { MarkdownSource, sourceClassOf } from "./source-documents.ts";
import { validateAstEntities } from "./validate-ast-entities.ts";

/** The annotated text of a block, as its data source wants it read. */
export function kestruneBlockParser(
  content: string,
  datasource: string,
  metadata?: PlainRecord,
): OffsetContent {
  // Markers in a text message stand for its attachments.
  const text = datasource === "imessage" ? content : prepareBlockText(content);
  const ast = isTypedText(metadata)
    ? buildTypedTextTree(text)
    : ContentParser.parseByDatasource(text, datasource, metadata).parsing.ast;
  if (process.env.NODE_ENV !== "production") validateAstEntities(ast, metadata);
  const tree = augmentTreeWithMetadataMedia(ast, metadata);
  const walked = new ASTWalker({ content: text, metadata }).walk(tree);
  const annotations = resolveMediaAnnotations(walked.annotations, metadata);
  const SourceDocument = sourceClassOf(datasource);
  return new SourceDocument({ content: walked.content, annotations }).serialize();
}

/** The whole text as one paragraph, for a block that can't be parsed. */
export function plainBlockText(content: string): OffsetContent {
  const { ast } = buildPlainTextDomainAst(prepareBlockText(content));
  const { content: text, annotations } = new ASTWalker().walk(ast);
  return new MarkdownSource({ content: text, annotations }).serialize();
}
