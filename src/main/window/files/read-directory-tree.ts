import { readdirSync, type Stats, statSync } from "node:fs";
import { join } from "node:path";
import { describePath } from "../../libs/read-folder-tree.ts";
import { formatFileSize } from "./format-file-size.ts";

export interface DirectoryTreeNode {
  readonly name: string;
  readonly path: string;
  /** Bytes, or a text for people. */
  readonly size: number | string;
  readonly createdAt: Date | string;
  readonly updatedAt: Date | string;
  readonly isDirectory: boolean;
  /** Of folders only. */
  readonly children?: readonly DirectoryTreeNode[];
}

/**
 * Reads a whole tree at once, following links: for small folders only.
 * @uncalled For a small folder at once. Requests of the window read theirs without holding up others.
 */
export function readDirectoryTree(path: string, humanReadable = false): DirectoryTreeNode {
  return readNode(path, humanReadable, []);
}

/** A link back to a folder that holds it has no children, or the tree would never end. */
function readNode(path: string, humanReadable: boolean, parents: readonly string[]): DirectoryTreeNode {
  const status = statSync(path);
  const node = describeNode(path, status, humanReadable);
  if (!node.isDirectory) return node;
  const folder = `${status.dev}:${status.ino}`;
  const names = parents.includes(folder) ? [] : readdirSync(path);
  const children = names.map((name) => readNode(join(path, name), humanReadable, [...parents, folder]));
  return { ...node, children };
}

/** A file or folder without what it holds. */
export function describeNode(
  path: string,
  status: Stats,
  humanReadable: boolean,
): Omit<DirectoryTreeNode, "children"> {
  const node = describePath(path, status);
  if (!humanReadable) return node;
  return {
    ...node,
    size: formatFileSize(node.size),
    createdAt: node.createdAt.toLocaleString(),
    updatedAt: node.updatedAt.toLocaleString(),
  };
}
