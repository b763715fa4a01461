import type { BlockTreeNode } from "../vault/block-tree.ts";

/** A block and all below it, in reading order. Trees can be deeper than the stack. */
export function blocksOf(top: BlockTreeNode): BlockTreeNode[] {
  const blocks: BlockTreeNode[] = [];
  const waiting = [top];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    blocks.push(node);
    for (let index = node.children.length - 1; index >= 0; index -= 1) waiting.push(node.children[index]!);
  }
  return blocks;
}
