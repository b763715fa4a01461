import type { PlainRecord } from "../../../libs/parse-record.ts";
import { DATASOURCE_ALIASES } from "../shared/datasource-aliases.ts";
import { unprotectPass } from "../shared/markdown/protected-text.ts";
import { chatgptCitationMarkerPass } from "./markdown/chatgpt-citation-marker-pass.ts";
import {
  chatgptEntityReferencePass,
  protectEntityReferences,
} from "./markdown/chatgpt-entity-reference-pass.ts";
import { claudeArtifactPass } from "./markdown/claude-artifact-pass.ts";
import { claudeThinkingPass } from "./markdown/claude-thinking-pass.ts";
import { claudeToolUsePass } from "./markdown/claude-tool-use-pass.ts";
import type { MarkdownPass } from "./markdown/markdown-pass.ts";
import { parseClaudeMessage } from "./markdown/parse-claude-message.ts";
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

const PLAIN_TEXT: DatasourceParseConfig = { format: "text", astType: "DomainAST", markdownPasses: [] };
const MARKDOWN: DatasourceParseConfig = {
  format: "markdown",
  astType: "MDAST",
  flavor: "gfm",
  markdownPasses: [],
};

const CONFIGS: ReadonlyMap<string, DatasourceParseConfig> = new Map([
  ["markdown", MARKDOWN],
  ["obsidian", MARKDOWN],
  ["notion", MARKDOWN],
  ["codex-local", MARKDOWN],
  ["claude-code-local", MARKDOWN],
  // The bodies of its messages are turned into markdown.
  ["mbox", MARKDOWN],
  [
    "chatgpt",
    {
      ...MARKDOWN,
      format: "chatgpt-markdown",
      markdownPasses: [
        unprotectPass,
        chatgptEntityReferencePass({ preserveOriginal: false }),
        chatgptCitationMarkerPass({ preserveOriginal: false }),
      ],
      markup: /entity|cite|†/,
      preprocess: protectEntityReferences,
    },
  ],
  [
    "claude",
    {
      ...MARKDOWN,
      format: "claude-markdown",
      markdownPasses: [claudeThinkingPass(), claudeArtifactPass(), claudeToolUsePass()],
      markup: /</,
      buildTree: parseClaudeMessage,
    },
  ],
]);

/** The texts of data sources that aren't listed are no markup. */
export function getDatasourceParseConfig(datasource: string): DatasourceParseConfig {
  return CONFIGS.get(DATASOURCE_ALIASES.get(datasource) ?? datasource) ?? PLAIN_TEXT;
}
