import type { RootContent } from "mdast";
import type { BlockifyMarkdownOptions, BlockifyNode, MarkdownBlock, WalkState } from "./markdown-walk.ts";
import { noteLayout } from "./note-layout.ts";
import { isGapBetween } from "./transform-markdown-tree.ts";

/** Below a callout nothing has a block of its own: what follows it is its neighbour. */
const TYPES_WITHOUT_OWN_TEXT = new Set(["list", "blockquote", "file"]);

/** The blocks of neighbours, each marked when a blank line lies before it. */
export function blockifyRootChildren(
  children: readonly RootContent[],
  state: WalkState,
  options: BlockifyMarkdownOptions,
  blockifyNode: BlockifyNode,
  before?: RootContent,
): MarkdownBlock[] {
  let previous = before;
  return children.flatMap((child) => {
    const blocks = blockifyNode(child, state, options);
    markGap(blocks, isGapBetween(previous, child));
    if (options.keepsLayout && blocks[0]) noteLayout(blocks[0], child, previous, state);
    previous = child;
    return blocks;
  });
}

/** The gap before a list or a quote is also one before its first text. */
function markGap(blocks: readonly MarkdownBlock[], gapBefore: boolean): void {
  for (const { metadata } of blocks) {
    metadata.gapBefore = gapBefore;
    if (!TYPES_WITHOUT_OWN_TEXT.has(metadata.blockType)) return;
  }
}
