/*
 * Tallies a flat list of blocks by the type in their metadata and finds the deepest heading, in
 * one pass that leaves the blocks as they are.
 */
import type { MarkdownBlock } from "./markdown-walk.ts";

const BLOCK_TYPES = [
  "file",
  "heading",
  "paragraph",
  "list",
  "listItem",
  "code",
  "blockquote",
  "callout",
  "table",
  "thematicBreak",
  "frontmatter",
  "html",
] as const;

export type MarkdownBlockType = (typeof BLOCK_TYPES)[number];

export interface MarkdownBlockStats {
  totalBlocks: number;
  blockTypeCount: Record<MarkdownBlockType, number>;
  maxHeadingDepth: number;
}

export function computeBlockStats(blocks: readonly MarkdownBlock[]): MarkdownBlockStats {
  // Types that do not occur stay in the result with 0, and each count has a number to start from.
  const blockTypeCount = Object.fromEntries(BLOCK_TYPES.map((type) => [type, 0])) as Record<
    MarkdownBlockType,
    number
  >;
  let maxHeadingDepth = 0;
  for (const { metadata } of blocks) {
    blockTypeCount[metadata.blockType] += 1;
    if (metadata.blockType === "heading") maxHeadingDepth = Math.max(maxHeadingDepth, Number(metadata.depth));
  }
  return { totalBlocks: blocks.length, blockTypeCount, maxHeadingDepth };
}
