import { blockifyNode } from "./blockify-node.ts";
import { blockifyRootChildren } from "./blockify-root-children.ts";
import { computeBlockStats, type MarkdownBlockStats } from "./compute-block-stats.ts";
import { createFileRootBlock } from "./leaf-blocks.ts";
import { MarkdownSource } from "./markdown-source.ts";
import { type BlockifyMarkdownOptions, type MarkdownBlock, startWalk } from "./markdown-walk.ts";
import { flattenListItems, mergeHtmlRuns, recogniseCallouts } from "./transform-markdown-tree.ts";

/** Cuts a markdown text into blocks that are nested as a reader sees them, parents first. */
export async function blockifyMarkdown(
  markdown: string,
  title: string,
  _path: string,
  options: BlockifyMarkdownOptions,
): Promise<{ blocks: MarkdownBlock[]; stats: MarkdownBlockStats }> {
  const source = new MarkdownSource(markdown);
  const { tree } = source;
  recogniseCallouts(tree);
  mergeHtmlRuns(tree);
  flattenListItems(tree);
  const state = startWalk(source, options.stableIdContext.noteId);
  const blocks = blockifyRootChildren(tree.children, state, options, blockifyNode);
  if (options.includeFileRoot !== false) blocks.unshift(createFileRootBlock(title, options));
  return { blocks, stats: computeBlockStats(blocks) };
}
