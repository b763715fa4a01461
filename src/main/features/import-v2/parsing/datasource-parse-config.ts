/*
 * Maps the name of a data source to the way its texts are parsed. There is a general config for
 * each text format; sources that need more have one of their own, made by spreading a general one
 * and replacing some members. Both kinds are flattened once, at load, into a map by id and alias,
 * which getDatasourceParseConfig reads. Callers share the same config objects, so none may change
 * one.
 */
import type { TextFormat } from "../../../../../shared/datasources/datasource-descriptor.ts";
import { DATASOURCES, FORMER_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { unprotectPass } from "../../../../../shared/markdown/protected-text.ts";
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import { buildPlainTextDomainAst } from "./build-plain-text-domain-ast.ts";
import { buildAppleNotesDomainAst } from "./domain-trees/build-apple-notes-domain-ast.ts";
import { buildReaderTextTree } from "./domain-trees/build-reader-text-tree.ts";
import { buildTelegramDomainAst } from "./domain-trees/build-telegram-domain-ast.ts";
import { buildTweetDomainAst } from "./domain-trees/build-tweet-domain-ast.ts";
import { buildIMessageDomainAst } from "./domain-trees/imessage-trees.ts";
import { chatgptCitationMarkerPass } from "./markdown/chatgpt-citation-marker-pass.ts";
import { chatgptEntityReferencePass } from "./markdown/chatgpt-entity-reference-pass.ts";
import { claudeArtifactPass } from "./markdown/claude-artifact-pass.ts";
import { claudeThinkingPass } from "./markdown/claude-thinking-pass.ts";
import { claudeToolUsePass } from "./markdown/claude-tool-use-pass.ts";
import { htmlPicturesPass } from "./markdown/html-pictures-pass.ts";
import type { MarkdownPass } from "./markdown/markdown-pass.ts";
import { parseClaudeMessage } from "./markdown/parse-claude-message.ts";
import { protectChatgptText } from "./markdown/protect-chatgpt-text.ts";
import type { ParsedTree, TreeType } from "./parsed-tree.ts";
import { protectRoamSyntax } from "./roam/protect-roam-syntax.ts";
import { ROAM_PASSES } from "./roam/roam-passes.ts";
import { buildWordDomainAst } from "./word/build-word-domain-ast.ts";

/** How the text of a data source's blocks is parsed. */
export interface DatasourceParseConfig {
  /**
   * A label for the analysis; it does not choose a parser.
   */
  readonly format: string;
  /**
   * Chooses the general parser, which runs when there is no buildTree or it returns undefined.
   */
  readonly astType: TreeType;
  /** Of markdown; "gfm" when absent. */
  readonly flavor?: string;
  /**
   * Handed to buildTree as well as to the general parser.
   */
  readonly markdownPasses: readonly MarkdownPass[];
  /** What the passes look for; texts without it are spared them. */
  readonly markup?: RegExp;
  /** Changes the text before it is parsed. */
  readonly preprocess?: (text: string) => string;
  /** Makes the trees that no general parser makes; a text for which it gives none is parsed by `astType`. */
  readonly buildTree?: (
    text: string,
    metadata: PlainRecord | undefined,
    markdownPasses: readonly MarkdownPass[],
  ) => ParsedTree | undefined;
}

const MARKDOWN: DatasourceParseConfig = {
  format: "markdown",
  astType: "MDAST",
  flavor: "gfm",
  markdownPasses: [],
};

/**
 * The expression wants "<img" and a space or line break, in upper or lower case; a note such as "a
 * < b" is parsed without the pass.
 */
const NOTES: DatasourceParseConfig = { ...MARKDOWN, markdownPasses: [htmlPicturesPass], markup: /<img\s/i };

/**
 * Typed as a full Record, so a new TextFormat doesn't compile until it has a config here. For
 * "claude", parseClaudeMessage is tried first, and the markdown settings serve the texts for which
 * it gives no tree. The expression for "chatgpt" is tested after protectChatgptText has run.
 */
const CONFIGS: Readonly<Record<TextFormat, DatasourceParseConfig>> = {
  markdown: MARKDOWN,
  plain: { format: "text", astType: "DomainAST", markdownPasses: [] },
  chatgpt: {
    ...MARKDOWN,
    format: "chatgpt-markdown",
    markdownPasses: [
      unprotectPass,
      chatgptEntityReferencePass({ preserveOriginal: false }),
      chatgptCitationMarkerPass({ preserveOriginal: false }),
    ],
    markup: /entity|cite|†|[\uE200-\uE206\uFDD0-\uFDEF\uFFFE\uFFFF]/,
    preprocess: protectChatgptText,
  },
  claude: {
    ...MARKDOWN,
    format: "claude-markdown",
    markdownPasses: [claudeThinkingPass(), claudeArtifactPass(), claudeToolUsePass()],
    markup: /</,
    buildTree: parseClaudeMessage,
  },
};

/** The title of a note is no markup, as its text is. */
function buildTitleTree(text: string, metadata: PlainRecord | undefined): ParsedTree | undefined {
  // With the blockType "note" the title becomes plain text even if it holds something like "<b>".
  // In other cases, absent metadata included, the result is undefined and the text goes on to the
  // ENML parser.
  const source = metadata?.processed_data;
  return isRecord(source) && source.blockType === "note"
    ? buildPlainTextDomainAst(text, metadata)
    : undefined;
}

/** Sources that tell the formatting of a text beside it, or in a markup of their own. */
const OWN_CONFIGS: ReadonlyMap<string, DatasourceParseConfig> = new Map([
  ["word", { ...CONFIGS.plain, buildTree: buildWordDomainAst }],
  ["readwise", { ...CONFIGS.plain, buildTree: buildReaderTextTree }],
  ["x-twitter", { ...CONFIGS.plain, buildTree: buildTweetDomainAst }],
  ["telegram", { ...CONFIGS.plain, buildTree: buildTelegramDomainAst }],
  ["imessage", { ...CONFIGS.plain, buildTree: buildIMessageDomainAst }],
  ["markdown", NOTES],
  ["obsidian", NOTES],
  ["notion", NOTES],
  ["apple-notes", { ...CONFIGS.plain, buildTree: buildAppleNotesDomainAst }],
  [
    "roam-research",
    {
      ...MARKDOWN,
      format: "roam-markdown",
      markdownPasses: ROAM_PASSES,
      markup: /[#[({$]|\^\^|::|[\uFDD0-\uFDEF]/,
      preprocess: protectRoamSyntax,
    },
  ],
  ["evernote", { ...CONFIGS.plain, format: "enml", astType: "ENMLAST", buildTree: buildTitleTree }],
]);

/**
 * An id with two aliases makes three entries that share one config. OWN_CONFIGS is asked by id
 * alone and wins over textFormat, so a key there that is no id has no effect. When two sources
 * claim the same name, the later entry wins, and the former sources come last.
 */
const CONFIGS_BY_NAME: ReadonlyMap<string, DatasourceParseConfig> = new Map(
  [...DATASOURCES, ...FORMER_DATASOURCES].flatMap(({ id, aliases, textFormat = "plain" }) =>
    [id, ...aliases].map((name) => [name, OWN_CONFIGS.get(id) ?? CONFIGS[textFormat]] as const),
  ),
);

/** The texts of data sources of which nothing is known are no markup. */
export function getDatasourceParseConfig(datasource: string): DatasourceParseConfig {
  // Names are compared exactly, case included.
  return CONFIGS_BY_NAME.get(datasource) ?? CONFIGS.plain;
}
