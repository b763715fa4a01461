import { hasTooMuchMarkup } from "../../../../../../shared/markdown/has-too-much-markup.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { blockifyNode } from "./blockify-node.ts";
import { blockifyRootChildren } from "./blockify-root-children.ts";
import { blockifyTypedText } from "./blockify-typed-text.ts";
import { computeBlockStats, type MarkdownBlockStats } from "./compute-block-stats.ts";
import { createFileRootBlock } from "./leaf-blocks.ts";
import { MarkdownSource } from "./markdown-source.ts";
import { type BlockifyMarkdownOptions, type MarkdownBlock, startWalk } from "./markdown-walk.ts";
import { flattenListItems, mergeHtmlRuns, recogniseCallouts } from "./transform-markdown-tree.ts";
import { UsedDefinitions } from "./used-definitions.ts";

/** The tree of a text can take five hundred times its length. What is longer than some books was printed by a program. */
const MAX_CHARACTERS = 2_000_000;

/** Cuts a markdown text into blocks that are nested as a reader sees them, parents first. */
export async function blockifyMarkdown(
  markdown: string,
  title: string,
  _path: string,
  options: BlockifyMarkdownOptions,
): Promise<{ blocks: MarkdownBlock[]; stats: MarkdownBlockStats }> {
  const blocks = blockifyText(markdown, options);
  if (options.includeFileRoot !== false) blocks.unshift(createFileRootBlock(title, options));
  return { blocks, stats: computeBlockStats(blocks) };
}

function blockifyText(markdown: string, options: BlockifyMarkdownOptions): MarkdownBlock[] {
  try {
    if (markdown.length > MAX_CHARACTERS || hasTooMuchMarkup(markdown))
      throw new RangeError("The text has too much markup");
    return blockifySource(markdown, options);
  } catch (error) {
    // Whatever the parser stumbles over, what somebody wrote is worth more than its markup.
    console.warn("A markdown text is only cut into its paragraphs:", messageOf(error));
    return blockifyTypedText(markdown, options);
  }
}

function blockifySource(markdown: string, options: BlockifyMarkdownOptions): MarkdownBlock[] {
  const source = new MarkdownSource(markdown);
  const { tree } = source;
  recogniseCallouts(tree);
  mergeHtmlRuns(tree);
  flattenListItems(tree);
  const definitions = new UsedDefinitions(markdown, tree);
  const state = startWalk(source, options.stableIdContext.noteId, definitions);
  const blocks = blockifyRootChildren(tree.children, state, options, blockifyNode);
  definitions.keep();
  return blocks;
}
