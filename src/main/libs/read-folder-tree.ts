import { type Dirent, readdirSync, realpathSync, type Stats, statSync } from "node:fs";
import { basename, join } from "node:path";
import type { PathNode } from "../../../shared/channels/filesystem.ts";

interface OpenFolder {
  readonly path: string;
  /** Tells one folder from another, whichever links lead to it. */
  readonly realPath: string;
  readonly children: PathNode[];
}

/**
 * Describes a folder with everything below it, synchronously: for threads of their own. Links are followed, but each
 * folder is entered only once, at its own place if that lies in the tree: links in circles end, and links to links
 * don't multiply. What can't be read is left out. With a limit, what lies deepest is left out, too.
 */
export function readFolderTree(path: string, mostEntries = Number.POSITIVE_INFINITY): PathNode {
  const root = openNode(path);
  const { children } = root;
  const folders: OpenFolder[] = children ? [{ path, realPath: realpathSync(path), children }] : [];
  const linkedFolders: OpenFolder[] = [];
  const entered = new Set<string>();
  let entryCount = 0;
  for (let next = 0; next < folders.length || linkedFolders.length > 0; next += 1) {
    if (next === folders.length) folders.push(linkedFolders.shift()!);
    const folder = folders[next]!;
    if (entered.has(folder.realPath)) continue;
    entered.add(folder.realPath);
    for (const entry of orElse([], () => readdirSync(folder.path, { withFileTypes: true }))) {
      if (++entryCount > mostEntries) return root;
      readEntry(folder, entry, entry.isSymbolicLink() ? linkedFolders : folders);
    }
  }
  return root;
}

function readEntry(parent: OpenFolder, entry: Dirent, folders: OpenFolder[]): void {
  const path = join(parent.path, entry.name);
  orElse(undefined, () => {
    const node = openNode(path);
    parent.children.push(node);
    if (!node.children) return;
    const realPath = entry.isSymbolicLink() ? realpathSync(path) : join(parent.realPath, entry.name);
    folders.push({ path, realPath, children: node.children });
  });
}

function openNode(path: string): PathNode {
  const node = describePath(path, statSync(path));
  return node.isDirectory ? { ...node, children: [] } : node;
}

/** A file or folder without what it holds. */
export function describePath(path: string, status: Stats): Omit<PathNode, "children"> {
  return {
    name: basename(path),
    path,
    size: status.size,
    createdAt: status.ctime,
    updatedAt: status.mtime,
    isDirectory: status.isDirectory(),
  };
}

function orElse<Result>(fallback: Result, read: () => Result): Result {
  try {
    return read();
  } catch {
    return fallback;
  }
}
