/*
 * Parses the text of a block into a syntax tree of the type that its data source is configured
 * for. parseByDatasource prepares the text, chooses the markdown passes, lets the source's own
 * buildTree try first and then turns to the general parser for astType; parseWithConfig goes
 * straight to that parser. Both do so inside parseOrFallBack, so an error while parsing yields a
 * plain text tree and a warning, not an exception.
 */
import { DOMParser } from "@xmldom/xmldom";
import { fromHtml } from "hast-util-from-html";
import type { PlainRecord } from "../../../../../shared/values.ts";
import { withDefinitions } from "../shared/markdown/used-definitions.ts";
import { buildPlainTextDomainAst } from "./build-plain-text-domain-ast.ts";
import { type DatasourceParseConfig, getDatasourceParseConfig } from "./datasource-parse-config.ts";
import { parseEnml } from "./domain-trees/parse-enml.ts";
import { parseClaudeMessage } from "./markdown/parse-claude-message.ts";
import { parseMarkdown } from "./markdown/parse-markdown.ts";
import { footnotePass } from "./markdown/resolve-references.ts";
import type { ParsedTree, TreeType } from "./parsed-tree.ts";
import type { SyntaxNode } from "./syntax-node.ts";
import { visitChildren, visitClaudeAst, visitTree, visitXml } from "./visit-tree.ts";

export interface ContentAnalysis {
  readonly format: string;
  /** The configured one; the tree tells its own. */
  readonly astType: TreeType;
  readonly flavor?: string | undefined;
  readonly confidence: number;
  readonly markers: readonly string[];
}

export interface ContentParseResult {
  /** What was parsed: the text as its data source needs it prepared. */
  readonly content: string;
  readonly analysis: ContentAnalysis;
  readonly parsing: ParsedTree;
}

export interface ContentParseConfig extends DatasourceParseConfig {
  readonly metadata?: PlainRecord;
}

type Metadata = PlainRecord | undefined;
type TreeParser = (text: string, config: DatasourceParseConfig, metadata: Metadata) => ParsedTree;

/** Other kinds of trees are plain text. */
const TREE_PARSERS: Partial<Record<TreeType, TreeParser>> = {
  MDAST: (text, { flavor, markdownPasses }) => ({
    type: "MDAST",
    ast: parseMarkdown(text, flavor, markdownPasses),
    tool: "mdast",
  }),
  HAST: (text) => ({ type: "HAST", ast: fromHtml(text, { fragment: true }), tool: "hast" }),
  XMLAST: (text) => ({
    type: "XMLAST",
    ast: new DOMParser().parseFromString(text, "text/xml") as unknown as SyntaxNode,
    tool: "xmldom",
  }),
  ENMLAST: parseEnml,
  // Wrapped because parseClaudeMessage takes the metadata before the passes.
  ClaudeAST: (text, { markdownPasses }, metadata) => parseClaudeMessage(text, metadata, markdownPasses),
};

/** Turns the text of a block into a syntax tree. Whatever can't be parsed is plain text. */
export const ContentParser = {
  parseByDatasource(content: string, datasource: string, metadata?: PlainRecord): ContentParseResult {
    const config = getDatasourceParseConfig(datasource);
    const text = config.preprocess?.(content) ?? content;
    // Tested on the prepared text, so markup must also match what preprocess puts in. A source
    // without markup gives undefined, not false, and keeps its passes. The expression is shared by
    // all calls and must have no g flag, or test would go on from its last match.
    const passes = config.markup?.test(text) === false ? [] : config.markdownPasses;
    // The footnote pass goes last, and is added even when the text lacks the source's own markup.
    const markdownPasses =
      metadata?.footnotes || metadata?.footnoteNumber ? [...passes, footnotePass(metadata)] : passes;
    // Just the parsers get what withDefinitions returns; the fallback and the returned content use
    // the text as it was before.
    const source = withDefinitions(text, metadata);
    const parsing = parseOrFallBack(text, metadata, `${datasource} content as ${config.astType}`, () => {
      const tree = config.buildTree?.(source, metadata, markdownPasses);
      return tree ?? parseTree(source, { ...config, markdownPasses }, metadata);
    });
    // Claude texts are configured as MDAST; when the tree turns out to be a ClaudeAST, the
    // analysis says so too. A fallback to DomainAST does not show in it.
    const analysis = analysisOf(config);
    return {
      content: text,
      analysis: parsing.type === "ClaudeAST" ? { ...analysis, astType: "ClaudeAST" } : analysis,
      parsing,
    };
  },

  // Ignores preprocess, markup and buildTree of the config, and adds neither definitions nor a
  // footnote pass: the passes go to the parser as given.
  parseWithConfig(content: string, config: ContentParseConfig): ContentParseResult {
    const parsing = parseOrFallBack(content, config.metadata, `content as ${config.astType}`, () =>
      parseTree(content, config, config.metadata),
    );
    return { content, analysis: analysisOf(config), parsing };
  },

  visit: visitTree,
  visitXML: visitXml,
  visitDomainAST: visitChildren,
  visitENMLAST: visitChildren,
  visitClaudeAST: visitClaudeAst,

  getRoot: (parsed: ParsedTree): SyntaxNode => parsed.ast,
  getType: (parsed: ParsedTree): TreeType => parsed.type,
  getTool: (parsed: ParsedTree): string => parsed.tool,
};

function parseTree(text: string, config: DatasourceParseConfig, metadata: Metadata): ParsedTree {
  return TREE_PARSERS[config.astType]?.(text, config, metadata) ?? buildPlainTextDomainAst(text, metadata);
}

function parseOrFallBack(
  text: string,
  metadata: Metadata,
  what: string,
  parse: () => ParsedTree,
): ParsedTree {
  try {
    return parse();
  } catch (error) {
    console.warn(`Failed to parse ${what}, falling back to DomainAST:`, error);
    return buildPlainTextDomainAst(text, metadata);
  }
}

/**
 * The format is configured, not detected, hence full confidence and no markers whatever the text.
 */
function analysisOf({ format, astType, flavor }: DatasourceParseConfig): ContentAnalysis {
  return { format, astType, flavor, confidence: 1, markers: [] };
}
