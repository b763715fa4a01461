import type { RootContent } from "mdast";
import type { MarkdownBlock, WalkState } from "./markdown-walk.ts";
import type { FlatListItem } from "./transform-markdown-tree.ts";

/** How a block was written, as far as others would write it differently. */
export interface MarkdownLayout {
  /** What stands before its lines for the quotes and items around it. */
  prefix?: string;
  /** Of an item: its indentation, its sign and the blanks behind. */
  marker?: string;
  /** Of a line between two texts. */
  rule?: string;
  /** How many stand before it, if they are several. */
  blankLines?: number;
}

const USUAL_PREFIX = /^(?:> | )*$/;

export function noteLayout(
  { metadata }: MarkdownBlock,
  node: RootContent,
  previous: RootContent | undefined,
  { source, nesting }: WalkState,
): void {
  const layout: MarkdownLayout = {};
  const prefix = source.prefixOf(node, nesting);
  if (prefix !== undefined && !USUAL_PREFIX.test(prefix)) layout.prefix = prefix;
  if (node.type === "listItem") {
    const marker = source.markerOf(node, nesting);
    if (marker !== undefined && marker !== usualMarkerOf(node)) layout.marker = marker;
  }
  if (node.type === "thematicBreak") {
    const rule = source.rawOf(node, nesting);
    if (rule !== "---") layout.rule = rule;
  }
  const blankLines = (node.position?.start.line ?? 0) - (previous?.position?.end.line ?? Infinity) - 1;
  if (blankLines > 1) layout.blankLines = blankLines;
  if (Object.keys(layout).length > 0) metadata.layout = layout;
}

function usualMarkerOf({ listOrdered, listStart = 1, listIndex = 0 }: FlatListItem): string {
  return listOrdered ? `${listStart + listIndex}. ` : "- ";
}
