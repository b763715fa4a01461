import type { TextFormat } from "../../../../../shared/datasources/datasource-descriptor.ts";
import { DATASOURCES, FORMER_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import type { PlainRecord } from "../../../libs/parse-record.ts";
import { unprotectPass } from "../shared/markdown/protected-text.ts";
import { chatgptCitationMarkerPass } from "./markdown/chatgpt-citation-marker-pass.ts";
import { chatgptEntityReferencePass } from "./markdown/chatgpt-entity-reference-pass.ts";
import { chatgptOtherMarkupPass } from "./markdown/chatgpt-other-markup-pass.ts";
import { claudeArtifactPass } from "./markdown/claude-artifact-pass.ts";
import { claudeThinkingPass } from "./markdown/claude-thinking-pass.ts";
import { claudeToolUsePass } from "./markdown/claude-tool-use-pass.ts";
import type { MarkdownPass } from "./markdown/markdown-pass.ts";
import { parseClaudeMessage } from "./markdown/parse-claude-message.ts";
import { protectChatgptText } from "./markdown/protect-chatgpt-text.ts";
import type { ParsedTree, TreeType } from "./parsed-tree.ts";

/** How the text of a data source's blocks is parsed. */
export interface DatasourceParseConfig {
  readonly format: string;
  readonly astType: TreeType;
  /** Of markdown; "gfm" when absent. */
  readonly flavor?: string;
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
      chatgptOtherMarkupPass,
    ],
    markup: /entity|cite|†|[\uE200-\uE206\uFDD0-\uFDEF]/,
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

const FORMATS: ReadonlyMap<string, TextFormat | undefined> = new Map(
  [...DATASOURCES, ...FORMER_DATASOURCES].flatMap(({ id, aliases, textFormat }) =>
    [id, ...aliases].map((name) => [name, textFormat] as const),
  ),
);

/** The texts of data sources of which nothing is known are no markup. */
export function getDatasourceParseConfig(datasource: string): DatasourceParseConfig {
  return CONFIGS[FORMATS.get(datasource) ?? "plain"];
}
