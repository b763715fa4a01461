import type { FileSystemItem, FileSystemTreeNode } from "./file-system-item.ts";
import { groupByParent, segmentsKey } from "./group-by-parent.ts";

/** The items as a tree whose top are those nearest to the root. Items below a folder that is not among them are left out. */
export function buildTree(items: readonly FileSystemItem[]): FileSystemTreeNode[] {
  const byParent = groupByParent(items);
  const toNode = (item: FileSystemItem): FileSystemTreeNode => {
    const children = item.type === "directory" ? byParent.get(segmentsKey(item.pathSegments)) : undefined;
    return { item, children: children?.filter((child) => child.pathSegments.length > 0).map(toNode) ?? [] };
  };
  const topDepth = items.reduce((least, item) => Math.min(least, item.pathSegments.length), Infinity);
  return items.filter((item) => item.pathSegments.length === topDepth).map(toNode);
}
